export type SpawnCommand =
  | { kind: 'argv'; command: string; args: string[] }
  | { kind: 'shell-line'; commandLine: string }

/** What to run in a terminal on this machine. */
export type LocalPtySpawnIntent = {
  cwd: string
  /** A line for the shell that comes before everything else, from the project's settings. */
  shellSetup?: string
  /** Runs the program inside this tmux session, or joins the one that is there. */
  tmuxSessionName?: string
} & ({ kind: 'interactive-shell' } | { kind: 'run-command'; command: SpawnCommand })

export interface LocalPtySpawnResolution {
  command: string
  args: string[]
  cwd: string
  /** Variables that the program's line needs. */
  env: Record<string, string>
  warnings: string[]
}
