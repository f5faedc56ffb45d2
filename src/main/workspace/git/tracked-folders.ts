import { splitNul, type GitRunner } from './runner.ts'

/** Usually these hold what tools produce, but in some repositories they are part of the work. */
const NAMES = new Set(['build', 'out', 'target', 'tmp'])

/** Returns the folders with such a name in which git tracks files. */
export async function readTrackedFolders(git: GitRunner): Promise<string[]> {
  const { stdout } = await git(['ls-files', '-z', '--', ...[...NAMES].map(name => `:(glob)**/${name}/**`)])
  const folders = new Set<string>()
  for (const path of splitNul(stdout)) {
    for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
      if (NAMES.has(path.slice(path.lastIndexOf('/', end - 1) + 1, end))) folders.add(path.slice(0, end))
    }
  }
  return [...folders]
}
