import { readFilters } from '../../host/exec/index.ts'
import { inBatches, onPaths, splitNul, type GitRunner } from './runner.ts'

/** All files but those that have a filter. An attribute without a value names none. */
const WITHOUT_FILTER = ['!filter', '-filter', 'filter'].map(value => `:(top,exclude,attr:${value})`)

/** Finds the tracked files for which git starts a program of the person's settings, other than git-lfs. */
export async function readFilteredFiles(git: GitRunner): Promise<string[]> {
  const filters = new Set(await readFilters(git))
  if (filters.size === 0) return []
  const { stdout } = await git(['ls-files', '-z', '--', ...WITHOUT_FILTER])
  const attributes = (await onPaths(git, ['check-attr', '-z', 'filter'], splitNul(stdout))).split('\0')
  return attributes.filter((_, index) => index % 3 === 0 && filters.has(attributes[index + 2] ?? ''))
}

/**
 * Writes files anew that git has written while their filters were off. `allow` turns these on. Changed files stay as
 * they are.
 */
export async function applyFilters(git: GitRunner, allow: () => void): Promise<void> {
  const unchanged = await findUnchanged(git, await readFilteredFiles(git))
  allow()
  for (const batch of inBatches(unchanged)) {
    // Git writes no file that it takes for unchanged. So it has to forget what it knows of them.
    await git(['update-index', ...batch.flatMap(entry => ['--cacheinfo', entry])])
    await onPaths(
      git,
      ['checkout', '-q'],
      batch.map(entry => entry.replace(/^\w+,\w+,/, '')),
    )
  }
}

/** Those of the files that are as git has written them, each in the form "100644,HASH,path". */
async function findUnchanged(git: GitRunner, paths: string[]): Promise<string[]> {
  const changed = new Set(splitNul(await onPaths(git, ['diff', '--name-only', '--no-renames', '-z'], paths)))
  const entries = splitNul(await onPaths(git, ['ls-files', '--stage', '-v', '-z'], paths))
  return entries.flatMap(entry => {
    // Links have no filters, and files that a sparse checkout leaves out are not marked with "H".
    const [, mode, hash, path = ''] = /^H (100\d+) (\S+) 0\t(.*)$/s.exec(entry) ?? []
    return mode === undefined || changed.has(path) ? [] : `${mode},${hash},${path}`
  })
}
