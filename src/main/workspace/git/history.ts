import { withoutExcessMarks } from '#shared/excess-marks.ts'
import {
  DEFAULT_REMOTE_NAME,
  toRangeString,
  toRefString,
  type CommitEntry,
  type FileChange,
  type GitRefRange,
  type LogOptions,
  type LogPage,
  type ObjectRef,
} from '#shared/git.ts'

import { parseChanges } from './changes.ts'
import { whenRefused } from './failure.ts'
import { asRevision, type GitRunner } from './runner.ts'

const FIELDS = ['%H', '%s', '%an', '%aI', '%D', '%b']

/** A message may be a whole file that somebody has pasted. */
const LONGEST_MESSAGE = 10_000

export async function readLog(
  git: GitRunner,
  options: LogOptions = {},
  longestMessage = LONGEST_MESSAGE,
): Promise<LogPage> {
  const { maxCount = 50, skip = 0, knownAheadCount = -1 } = options
  const head = options.head ? asRevision(toRefString(options.head)) : 'HEAD'
  const base = options.base && asRevision(toRefString(options.base))
  const remote = options.preferredRemote?.trim() || DEFAULT_REMOTE_NAME
  const [aheadCount, { stdout }] = await Promise.all([
    knownAheadCount >= 0 ? knownAheadCount : countAhead(git, remote, head, base),
    git([
      'log',
      `--max-count=${maxCount}`,
      `--skip=${skip}`,
      // Overrides the person's own settings for logs.
      '--no-show-signature',
      '--decorate=short',
      '--encoding=UTF-8',
      '-z',
      `--pretty=format:${FIELDS.join('%x00')}`,
      base ? `${base}..${head}` : head,
      '--',
    ]),
  ])
  const commits = parseLog(stdout, longestMessage).map((commit, i) => ({ ...commit, isPushed: skip + i >= aheadCount }))
  return { commits, aheadCount }
}

/** The newest commit that both references have in common; undefined when they have none. */
export async function readMergeBase(git: GitRunner, ref: string, other = 'HEAD'): Promise<string | undefined> {
  const { stdout } = await git(['merge-base', asRevision(other), asRevision(ref)]).catch(whenRefused({ stdout: '' }))
  return stdout.trim() || undefined
}

function parseLog(text: string, longestMessage: number): Omit<CommitEntry, 'isPushed'>[] {
  const values = withoutExcessMarks(text).split('\0')
  const commits = []
  for (let i = 0; i + FIELDS.length <= values.length; i += FIELDS.length) {
    const [hash = '', subject = '', author = '', date = '', refs = '', body = ''] = values.slice(i, i + FIELDS.length)
    const tags = refs.split(', ').flatMap(ref => (ref.startsWith('tag: ') ? [ref.slice('tag: '.length)] : []))
    const shorten = (part: string) => part.trim().slice(0, longestMessage)
    commits.push({ hash, subject: shorten(subject), body: shorten(body), author, date, tags })
  }
  return commits
}

async function countAhead(git: GitRunner, remote: string, head: string, base: string | undefined): Promise<number> {
  const count = async (range: string, ...settings: string[]) => {
    const counted = await git([...settings, 'rev-list', '--count', range, '--']).catch(() => undefined)
    return counted && Number(counted.stdout)
  }
  if (base) return (await count(`${base}..${head}`)) ?? 0
  const ahead = await count('@{upstream}..HEAD')
  if (ahead !== undefined) return ahead
  // Without an upstream, compares with the remote's branch of the same name, or else with its default branch.
  const [sameName, defaultBranch] = await Promise.all([
    count('@{push}..HEAD', '-c', 'push.default=current', '-c', `remote.pushDefault=${remote}`),
    count(`refs/remotes/${remote}/HEAD..HEAD`),
  ])
  return sameName ?? defaultBranch ?? 0
}

/** The changes in the index, in a range of commits, or in the working copy compared with a ref. */
export async function readChangedFiles(
  git: GitRunner,
  base: GitRefRange | { kind: 'staged' } | ObjectRef,
): Promise<FileChange[]> {
  const argument = 'base' in base ? toRangeString(base) : base.kind === 'staged' ? '--cached' : toRefString(base)
  if (argument !== '--cached') asRevision(argument)
  const { stdout } = await git(['diff', '--raw', '--numstat', '-z', argument, '--'])
  return parseChanges(stdout)
}

/** What a commit changed, against its first parent. */
export async function readCommitFiles(git: GitRunner, hash: string): Promise<FileChange[]> {
  const format = ['--format=', '--no-show-signature', '--raw', '--numstat', '-z', '--no-renames']
  const { stdout } = await git(['show', ...format, '-m', '--first-parent', '--root', asRevision(hash), '--'])
  return parseChanges(stdout)
}
