import { spawn, type ChildProcess } from 'node:child_process'
import { closeSync, constants, existsSync, openSync } from 'node:fs'
import { join } from 'node:path'

import * as nodePty from '@lydell/node-pty'

/** What node-pty's binary does for its JavaScript. Its types leave this out. */
interface Binary {
  open(cols: number, rows: number): { master: number; slave: number; pty: string }
  fork(
    file: string,
    args: string[],
    env: string[],
    cwd: string,
    cols: number,
    rows: number,
    uid: number,
    gid: number,
    isUtf8: boolean,
    helper: string,
    onExit: (code: number, signal: string | null) => void,
  ): { fd: number; pid: number; pty: string }
}

/** Closes a file descriptor in programs that are started later. */
const FIOCLEX = 0x5451n
/** Read and write the settings of a terminal, which begin with the flags for its input. */
const TCGETS = 0x5401n
const TCSETS = 0x5402n
/** Larger than the settings. */
const SETTINGS_SIZE = 64
/** Node-pty's own: a backspace removes a whole letter (IUTF8), and any key ends Ctrl+S (IXANY). Then IMAXBEL and BRKINT. */
const INPUT_FLAGS = 0x4000 | 0x800 | 0x2000 | 0x2

const SETSID = ['/usr/bin', '/bin', '/run/current-system/sw/bin'].map(folder => join(folder, 'setsid')).find(existsSync)

type Ioctl = (fd: number, request: bigint, data: Buffer) => void
const ioctl = process.platform === 'linux' ? findIoctl() : undefined

function findIoctl(): Ioctl | undefined {
  try {
    const ffi = process.getBuiltinModule('node:ffi')
    return ffi.dlopen(null, { ioctl: { arguments: ['i32', 'u64', 'buffer'], return: 'i32' } }).functions.ioctl
  } catch {
    return undefined
  }
}

/**
 * Programs that are started later inherit the terminals that node-pty leaves open. They would keep them open, tmux's
 * server for days, and the programs inside would not notice that Tolvan has ended.
 */
export function closeOnExec(fd: number): void {
  ioctl?.(fd, FIOCLEX, Buffer.alloc(0))
}

/**
 * Node-pty starts a thread for each program. Where the system allows no more of them, as in a container or beside a
 * runaway build, that ends this whole process with all agents. So Node.js starts the programs here, without a thread, and
 * fails with an error.
 */
const startWithoutThread: Binary['fork'] = (file, args, env, cwd, cols, rows, _uid, _gid, _isUtf8, _helper, onExit) => {
  const { master, slave, pty } = binary.open(cols, rows)
  // Opened again, since this one does not wait for input.
  closeSync(slave)
  closeOnExec(master)
  const terminal = openSync(pty, constants.O_RDWR | constants.O_NOCTTY)
  const settings = Buffer.alloc(SETTINGS_SIZE)
  ioctl?.(terminal, TCGETS, settings)
  settings.writeInt32LE(settings.readInt32LE() | INPUT_FLAGS)
  ioctl?.(terminal, TCSETS, settings)
  let program: ChildProcess | undefined
  try {
    // `setsid` makes it the terminal of the program, and then becomes that program.
    program = spawn(SETSID!, ['-c', file, ...args], {
      cwd,
      env: Object.fromEntries(
        env.map(variable => [variable.split('=', 1)[0], variable.slice(variable.indexOf('=') + 1)]),
      ),
      stdio: [terminal, terminal, terminal],
    })
  } finally {
    closeSync(terminal)
    if (program?.pid === undefined) closeSync(master)
  }
  program.on('error', () => {})
  program.on('exit', (code, signal) => onExit(code ?? 0, signal))
  if (program.pid === undefined) throw new Error('the system allows no more programs to run')
  return { fd: master, pid: program.pid, pty }
}

const { native: binary } = nodePty as unknown as { native: Binary }
if (ioctl && SETSID) binary.fork = startWithoutThread
