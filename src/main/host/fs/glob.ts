import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'

import picomatch from 'picomatch'

import { attempt } from './list.ts'
import { TimeSlices } from './time-slices.ts'

/** The files and folders below `cwd` that match the pattern, relative to it. */
export async function globFolder(cwd: string, pattern: string, { dot = false } = {}): Promise<string[]> {
  const { base, isGlob } = picomatch.scan(pattern)
  if (!isGlob) return existsSync(join(cwd, pattern)) ? [pattern] : []

  const isMatch = picomatch(pattern, { dot, nonegate: true })
  const depth = pattern.includes('**') ? Infinity : pattern.split('/').length
  const slices = new TimeSlices()
  const found: string[] = []
  const visit = async (prefix: string, level: number): Promise<void> => {
    for (const dirent of attempt(() => readdirSync(join(cwd, prefix), { withFileTypes: true })) ?? []) {
      const path = prefix + dirent.name
      if (isMatch(path)) found.push(path)
      if (slices.isOver) await slices.pause()
      if (dirent.isDirectory() && level < depth) await visit(`${path}/`, level + 1)
    }
  }
  await visit(base && `${base}/`, base ? base.split('/').length + 1 : 1)
  return found
}
