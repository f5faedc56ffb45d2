import { type IExecutionContext, resolveCommandPath } from '../../host/exec/index.ts'

/** How shells say that there is no such program. */
const NOT_FOUND = [
  // bash, dash, BusyBox and others: "bash: line 1: curl: command not found", "sh: 1: curl: not found"
  /(?:^|\s)([\w.+-]+): (?:command )?not found\s*$/gm,
  // zsh
  /command not found: ([\w.+-]+)/g,
  // fish
  /Unknown command: ([\w.+-]+)/g,
  // Windows
  /^'([\w.+-]+)' is not recognized/gm,
]

const NODE = 'It comes with Node.js: https://nodejs.org'
/** For programs that no package of their own name contains, or only an old version. */
const OWN_ADVICE: Partial<Record<string, string>> = {
  node: NODE,
  npm: NODE,
  npx: NODE,
  uv: 'Its website says how to install it: https://docs.astral.sh/uv',
}

/** What to type before the name of a package, by the program that has to be there for it. */
const PACKAGE_MANAGERS: [program: string, install: string][] = [
  ['brew', 'brew install'],
  ['apt-get', 'sudo apt-get install'],
  ['dnf', 'sudo dnf install'],
  ['pacman', 'sudo pacman -S'],
  ['zypper', 'sudo zypper install'],
  ['apk', 'sudo apk add'],
]

/**
 * Says how to install the program for want of which an installer has failed, as its output tells. Returns undefined if
 * nothing is missing.
 */
export async function adviseOnMissingProgram(output: string, ctx: IExecutionContext): Promise<string | undefined> {
  const isThere = async (command: string) => (await resolveCommandPath(command, ctx).catch(() => '')) !== undefined
  const named = new Set(NOT_FOUND.flatMap(pattern => [...output.matchAll(pattern)].map(([, name]) => name!)))
  for (const name of named) {
    // Other things can be "not found" too.
    if (await isThere(name)) continue
    return `"${name}" is missing. ${OWN_ADVICE[name] ?? (await adviseOnPackage(name, isThere))}`
  }
  return undefined
}

async function adviseOnPackage(name: string, isThere: (command: string) => Promise<boolean>): Promise<string> {
  for (const [program, install] of PACKAGE_MANAGERS) {
    if (!(await isThere(program))) continue
    // Small systems have no sudo, and root needs none.
    const command = (await isThere('sudo')) ? install : install.replace('sudo ', '')
    return `Install it with "${command} ${name}" and try again.`
  }
  return 'Install it and try again.'
}
