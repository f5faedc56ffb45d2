import { HEAD_MODE, toRefString, type DiffLine, type FileDiffResult, type GitRef } from '#shared/git.ts'

import type { IFileSystem } from '../../host/fs/index.ts'
import { readBlob } from './contents.ts'
import { asRevision, type GitRunner } from './runner.ts'

/** Longer texts are not compared line by line. */
export const MAX_DIFF_CONTENT_BYTES = 512 * 1024
const MAX_DIFF_OUTPUT_BYTES = 10 * 1024 * 1024

/** Plain lines with the whole file as context, whatever diff settings the person has. */
const FORMAT = ['--no-color', '--no-ext-diff', '--no-textconv', '--submodule=short', '--unified=2000']

type Text = string | undefined

export async function readFileDiff(
  git: GitRunner,
  fs: IFileSystem,
  path: string,
  base: GitRef = HEAD_MODE,
): Promise<FileDiffResult> {
  const diff = (...args: string[]) => ['diff', ...FORMAT, ...args, '--', path]
  if (base.kind === 'staged') {
    return compare(git, diff('--cached'), () =>
      Promise.all([readText(git, `HEAD:${path}`), readText(git, `:0:${path}`)]),
    )
  }
  if (base.kind === 'head') {
    return compare(git, diff('HEAD'), () => Promise.all([readText(git, `HEAD:${path}`), readWorkingText(fs, path)]))
  }
  const ref = asRevision(toRefString(base))
  return compare(git, diff(`${ref}...HEAD`), () =>
    Promise.all([readText(git, `${ref}:${path}`), readText(git, `HEAD:${path}`)]),
  )
}

/** What a commit changed in a file, against its first parent. */
export function readCommitFileDiff(git: GitRunner, hash: string, path: string): Promise<FileDiffResult> {
  const commit = asRevision(hash)
  const show = ['show', '--format=', '-m', '--first-parent', '--root', ...FORMAT, commit, '--', path]
  return compare(git, show, () =>
    Promise.all([readText(git, `${commit}~1:${path}`), readText(git, `${commit}:${path}`)]),
  )
}

async function compare(
  git: GitRunner,
  command: string[],
  readTexts: () => Promise<[original: Text, modified: Text]>,
): Promise<FileDiffResult> {
  const diff = await git(['--literal-pathspecs', ...command], { maxBuffer: MAX_DIFF_OUTPUT_BYTES }).then(
    ({ stdout }) => parseDiffLines(stdout),
    // There is no commit yet, or the diff is too long. The two texts are still useful.
    () => ({ lines: [], isBinary: false }),
  )
  if (diff.isBinary) return diff
  const [originalContent, modifiedContent] = await readTexts()
  return {
    ...diff,
    lines: diff.lines.length > 0 ? diff.lines : wholeFile(originalContent, modifiedContent),
    originalContent,
    modifiedContent,
  }
}

/** The lines of a file for which git prints no diff, because it is untracked or unchanged. */
function wholeFile(original: Text, modified: Text): DiffLine[] {
  if (modified) return modified.split('\n').map(right => ({ type: 'add', right }))
  if (original) return original.split('\n').map(left => ({ type: 'del', left }))
  return []
}

async function readText(git: GitRunner, query: string): Promise<Text> {
  const text = await readBlob(git, query, MAX_DIFF_CONTENT_BYTES).catch(() => null)
  return text === null ? undefined : stripTrailingNewline(text)
}

async function readWorkingText(fs: IFileSystem, path: string): Promise<Text> {
  const file = await fs.read(path, MAX_DIFF_CONTENT_BYTES).catch(() => undefined)
  return file && !file.truncated ? stripTrailingNewline(file.content) : undefined
}

function stripTrailingNewline(text: string): string {
  return text.endsWith('\n') ? text.slice(0, -1) : text
}

export function parseDiffLines(text: string): Pick<FileDiffResult, 'lines' | 'isBinary'> {
  const lines: DiffLine[] = []
  // Only inside a hunk is a line's first character a sign. "--- a/file" is a header before it, but the removed line "--
  // a/file" in it.
  let inHunk = false
  for (const line of stripTrailingNewline(text).split('\n')) {
    const rest = line.slice(1)
    if (line.startsWith('@@')) inHunk = true
    else if (line.startsWith('diff ')) inHunk = false
    else if (!inHunk || line.startsWith('\\')) continue
    else if (line.startsWith('-')) lines.push({ type: 'del', left: rest })
    else if (line.startsWith('+')) lines.push({ type: 'add', right: rest })
    else lines.push({ type: 'context', left: rest, right: rest })
  }
  return { lines, isBinary: lines.length === 0 && text.includes('Binary files') }
}
