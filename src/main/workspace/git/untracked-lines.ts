import { ExecError, type IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { MAX_DIFF_CONTENT_BYTES } from './diffs.ts'
import { inBatches } from './runner.ts'

/** Counts the lines of untracked files, for which git has no counts. Long files are left out. */
export async function countUntrackedLines(
  ctx: IExecutionContext,
  fs: IFileSystem,
  paths: string[],
): Promise<Map<string, number>> {
  const isWindows = ctx.supportsLocalSpawn && process.platform === 'win32'
  return isWindows ? countByReading(fs, paths) : countByCommand(ctx, paths)
}

/** One command counts thousands of files. Reading them one by one would take a second here and minutes over SSH. */
async function countByCommand(ctx: IExecutionContext, paths: string[]): Promise<Map<string, number>> {
  // `find` measures in blocks of 512 bytes, and rounds up.
  const smallFiles = ['-prune', '-type', 'f', '-size', `-${MAX_DIFF_CONTENT_BYTES / 512 + 1}`]
  const listings = await Promise.all(
    inBatches(paths.map(path => `./${path}`)).map(batch =>
      ctx.exec('find', [...batch, ...smallFiles, '-exec', 'wc', '-l', '{}', '+']).then(
        ({ stdout }) => stdout,
        // A file may have been deleted meanwhile. The others were still counted.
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
