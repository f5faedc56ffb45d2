import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'

import picomatch from 'picomatch'

import { attempt } from './list.ts'
import { TimeLimit } from './time-limit.ts'
import { TimeSlices } from './time-slices.ts'

/** The time for all names that one pattern is compared with. Some 100,000 names take 20 ms. */
const MATCH_LIMIT_MS = 500

/**
 * The files and folders below `cwd` that match the pattern, relative to it. Throws for a pattern that takes too long,
 * which may be a stranger's.
 */
export async function globFolder(cwd: string, pattern: string, { dot = false } = {}): Promise<string[]> {
  const { base, isGlob } = picomatch.scan(pattern)
  if (!isGlob) return existsSync(join(cwd, pattern)) ? [pattern] : []

  const matcher = new Matcher(pattern, dot)
  const depth = pattern.includes('**') ? Infinity : pattern.split('/').length
  const slices = new TimeSlices()
  const found: string[] = []
  let paths: string[] = []
  const match = () => {
    found.push(...matcher.filter(paths))
    paths = []
  }
  const visit = async (prefix: string, level: number): Promise<void> => {
    for (const dirent of attempt(() => readdirSync(join(cwd, prefix), { withFileTypes: true })) ?? []) {
      const path = prefix + dirent.name
      paths.push(path)
      if (slices.isOver) {
        match()
        await slices.pause()
      }
      if (dirent.isDirectory() && level < depth) await visit(`${path}/`, level + 1)
    }
  }
  await visit(base && `${base}/`, base ? base.split('/').length + 1 : 1)
  match()
  return found
}

/** Compares names with a pattern. */
class Matcher {
  readonly #pattern: string
  readonly #expression: RegExp
  readonly #limit = new TimeLimit(MATCH_LIMIT_MS)

  constructor(pattern: string, dot: boolean) {
    this.#pattern = pattern
    this.#expression = picomatch.makeRe(pattern, { dot, nonegate: true })
  }

  filter(paths: string[]): string[] {
    if (paths.length === 0) return []
    try {
      return this.#limit.run(() => paths.filter(path => path === this.#pattern || this.#expression.test(path)))
    } catch (error) {
      throw new Error(`The pattern "${this.#pattern}" takes too long`, { cause: error })
    }
  }
}
