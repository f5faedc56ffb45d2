import { ExecError, type IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { MAX_DIFF_CONTENT_BYTES } from './diffs.ts'
import { inBatches } from './runner.ts'

/** Counts the lines of files that git does not know yet and so can't count itself; of long files none. */
export async function countUntrackedLines(
  ctx: IExecutionContext,
  fs: IFileSystem,
  paths: string[],
): Promise<Map<string, number>> {
  const isWindows = ctx.supportsLocalSpawn && process.platform === 'win32'
  return isWindows ? countByReading(fs, paths) : countByCommand(ctx, paths)
}

/** One command for thousands of files: read one by one they would take a second here and minutes over SSH. */
async function countByCommand(ctx: IExecutionContext, paths: string[]): Promise<Map<string, number>> {
  // In blocks of 512 bytes, of which the last may be half empty.
  const smallFiles = ['-prune', '-type', 'f', '-size', `-${MAX_DIFF_CONTENT_BYTES / 512 + 1}`]
  const listings = await Promise.all(
    inBatches(paths.map(path => `./${path}`)).map(batch =>
      ctx.exec('find', [...batch, ...smallFiles, '-exec', 'wc', '-l', '{}', '+']).then(
        ({ stdout }) => stdout,
        // A file may have gone in the meantime; the others were counted.
        (error: unknown) => (error instanceof ExecError ? error.stdout : ''),
      ),
    ),
  )
  const lines = new Map<string, number>()
  for (const [, count, path] of listings.join('').matchAll(/^ *(\d+) \.\/(.*)$/gm)) {
    if (path !== undefined) lines.set(path, Number(count))
  }
  return lines
}

export async function countByReading(fs: IFileSystem, paths: string[]): Promise<Map<string, number>> {
  const lines = new Map<string, number>()
  for (const path of paths) {
    const file = await fs.read(path, MAX_DIFF_CONTENT_BYTES).catch(() => undefined)
    if (file && !file.truncated) lines.set(path, file.content.split('\n').length - 1)
  }
  return lines
}
