import { spawn, spawnSync } from 'node:child_process'
import { closeSync, existsSync, fsyncSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs'
import { cp, mkdir, mkdtemp, open, readdir, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, resolve } from 'node:path'

import { registerProgram, restartCommand } from '../../../shell/index.ts'
import { whenFree } from '../busy-files/index.ts'
import { runningProgram } from './program.ts'

/** The folder in which a person's own programs are installed. It is not the one with the person's data. */
function installationFolder(): string {
  const { env, platform } = process
  if (platform === 'darwin') return join(homedir(), 'Library/Application Support/tolvan-program')
  if (platform === 'win32') return join(env.LOCALAPPDATA ?? join(homedir(), 'AppData/Local'), 'Programs/tolvan')
  return join(env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'tolvan')
}

/** Without this, a power cut soon after the installation could leave empty files. */
async function storeOnDisk(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    // Windows wants the right to write.
    const file = await open(join(entry.parentPath, entry.name), 'r+')
    await file.sync().finally(() => file.close())
  }
}

/**
 * The program as one person has installed it: a folder for each version, and the small file `current` that names the
 * one to start.
 */
export class Installation {
  readonly folder: string
  readonly #versions: string
  readonly #pointer: string

  constructor(folder: string) {
    this.folder = folder
    this.#versions = join(folder, 'versions')
    this.#pointer = join(folder, 'current')
  }

  /** The folder of the version to start. Undefined before the first one is complete. */
  get current(): string | undefined {
    try {
      return join(this.#versions, readFileSync(this.#pointer, 'utf8').trim())
    } catch {
      return undefined
    }
  }

  /** Adds a version, which `fill` writes into a new folder. Nothing starts from there before `switchTo`. */
  async addVersion(version: string, fill: (folder: string) => Promise<void>): Promise<string> {
    await mkdir(this.#versions, { recursive: true })
    const folder = await mkdtemp(join(this.#versions, `${version}-`))
    try {
      await fill(folder)
      await storeOnDisk(folder)
    } catch (error) {
      await rm(folder, { recursive: true, force: true })
      throw error
    }
    return folder
  }

  /** Makes this version the current one. A start at the same moment gets either the old or the new one. */
  async switchTo(home: string): Promise<void> {
    if (!existsSync(join(home, 'program.json'))) throw new Error(`There is no program in ${home}`)
    const next = `${this.#pointer}.new`
    const file = openSync(next, 'w')
    try {
      writeSync(file, `${basename(home)}\n`)
      // Otherwise a power cut could leave an empty file.
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    await whenFree(() => renameSync(next, this.#pointer))
  }

  /** Removes older versions, and what interrupted updates have left. */
  async removeOthers(home: string): Promise<void> {
    const kept = [home, this.current]
    const paths = (await readdir(this.#versions)).map(name => join(this.#versions, name))
    // Windows refuses to remove a program that still runs. The next start tries again.
    await Promise.allSettled(
      paths.filter(path => !kept.includes(path)).map(path => rm(path, { recursive: true, force: true })),
    )
  }

  /** Starts the current version, which outlives this process. */
  start(args: string[]): void {
    const [command, ...rest] = restartCommand(process.platform, this.folder, args)
    if (process.platform === 'win32') spawnSync(command, rest, { stdio: 'ignore', windowsHide: true })
    else spawn(command, rest, { detached: true, stdio: 'inherit' }).unref()
  }
}

/** The installation that the running program belongs to, if it was installed. */
export function ownInstallation(): Installation | undefined {
  if (!runningProgram.home) return undefined
  const installation = new Installation(resolve(runningProgram.home, '../..'))
  return installation.current ? installation : undefined
}

/** Whether this person has an installed program, which then also gets the links. */
export function hasInstallation(): boolean {
  return new Installation(installationFolder()).current !== undefined
}

/** Installs the running program, which a person has unpacked somewhere, for this person. */
export async function installProgram(): Promise<Installation> {
  const { home, version } = runningProgram
  if (!home) throw new Error('only a packaged program can be installed. "npm run package" makes one.')
  const installation = new Installation(installationFolder())
  const copy = (folder: string) => cp(home, folder, { recursive: true, verbatimSymlinks: true })
  await installation.switchTo(await installation.addVersion(version, copy))
  return installation
}

/** Adds the program to the system's menu, and lets it open `tolvan://` links. */
export async function registerInstallation(installation: Installation, options?: { anew: boolean }): Promise<void> {
  await registerProgram(installation.folder, join(installation.current ?? '', 'renderer'), options)
}
