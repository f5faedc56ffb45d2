import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { LocalFileSystem, SshFileSystem } from '../../src/main/host/fs/index.ts'
import { connectTestHost } from '../../src/main/host/ssh/testing.ts'
import { median, type BenchRow } from '../support/bench.ts'
import { startSshd } from '../support/sshd.ts'

/** Idle memory is slow at first, which would be unfair to the side that uses more of it. */
const WARM = { turns: 2, runsInARow: 4 }
/** The number of files that the window requests at a time when it opens several. */
const READS_AT_ONCE = 16

export const rows: BenchRow[] = [
  {
    name: 'listing 100,000 files with size, times and mode, against find that prints the same',
    limit: 1.4,
    unit: 'times',
    run: () =>
      withTree((fs, root) =>
        compare(
          () => fs.list('', { recursive: true, maxEntries: Infinity }),
          () => run('find', ['.', '-printf', '%y %s %T@ %C@ %m %p\\n'], { cwd: root }),
          WARM,
        ),
      ),
  },
  {
    name: 'reading 100,000 files, against cat',
    limit: 1.1,
    unit: 'times',
    run: () =>
      withTree(async (fs, root) => {
        const { entries } = await fs.list('', { recursive: true, maxEntries: Infinity })
        const readAll = async () => {
          const files = entries.filter(entry => entry.type === 'file').values()
          const reader = async () => {
            for (const { path } of files) await fs.read(path)
          }
          await Promise.all(Array.from({ length: READS_AT_ONCE }, reader))
        }
        return compare(readAll, () => run('find', ['.', '-type', 'f', '-exec', 'cat', '{}', '+'], { cwd: root }))
      }),
  },
  {
    name: 'searching 100,000 files, against grep -r',
    limit: 0.8,
    unit: 'times',
    run: () =>
      withTree((fs, root) =>
        compare(
          async () => {
            const { total } = await fs.search('Needle')
            if (total !== 100) throw new Error(`${total} of 100 were found`)
          },
          () => run('grep', ['-rniF', 'Needle', '.'], { cwd: root }),
          WARM,
        ),
      ),
  },
  {
    name: '64 MB to an SSH host, against sftp over a shared connection',
    limit: 1.3,
    unit: 'times',
    run: () =>
      transfer((fs, file, sftp) =>
        compare(
          () => fs.copyLocalFile(file, 'ours'),
          () => sftp(`put ${file} ${file}.copy`),
          WARM,
        ),
      ),
  },
  {
    name: '64 MB of text from an SSH host, against sftp and reading its copy',
    limit: 1.3,
    unit: 'times',
    run: () =>
      transfer((fs, file, sftp) =>
        compare(
          () => fs.read(file, Infinity),
          async () => {
            await sftp(`get ${file} ${file}.copy`)
            await readFile(`${file}.copy`, 'utf8')
          },
          WARM,
        ),
      ),
  },
]

/** How many times as long the first function takes. They run in turns, since other programs also use the machine. */
async function compare(
  ours: () => Promise<unknown>,
  theirs: () => Promise<unknown>,
  { turns = 3, runsInARow = 1 } = {},
): Promise<number> {
  const times: [number[], number[]] = [[], []]
  for (let turn = 0; turn < turns; turn++) {
    for (const [index, work] of [ours, theirs].entries()) {
      for (let i = 0; i < runsInARow; i++) {
        const start = performance.now()
        await work()
        times[index]?.push(performance.now() - start)
      }
    }
  }
  return median(times[0]) / median(times[1])
}

/** Runs a program to its end and reads its output, as a caller would. */
async function run(command: string, args: string[], { cwd = '.', input = '' } = {}): Promise<void> {
  const program = spawn(command, args, { cwd, stdio: ['pipe', 'pipe', 'ignore'] })
  program.stdout.resume()
  program.stdin.end(input)
  const [status] = await once(program, 'close')
  if (status !== 0) throw new Error(`${command} ended with ${status}`)
}

async function withTree(work: (fs: LocalFileSystem, root: string) => Promise<number>): Promise<number> {
  const root = await mkdtemp(join(tmpdir(), 'tolvan-bench-'))
  try {
    for (let folder = 0; folder < 5000; folder++) {
      const path = join(root, `package${folder % 20}`, `module${folder % 500}`, `part${folder}`)
      await mkdir(path, { recursive: true })
      for (let file = 0; file < 20; file++) {
        const text = `const value${file} = compute(${folder})\n`.repeat(10 + ((folder * 7 + file * 13) % 90))
        // Synchronous, since 100,000 files would otherwise take a minute.
        writeFileSync(join(path, `file${file}.ts`), folder % 50 === 0 && file === 0 ? `${text}// the needle\n` : text)
      }
    }
    return await work(new LocalFileSystem(root), root)
  } finally {
    await rm(root, { recursive: true })
  }
}

async function transfer(
  work: (fs: SshFileSystem, file: string, sftp: (command: string) => Promise<void>) => Promise<number>,
): Promise<number> {
  const sshd = await startSshd()
  try {
    const file = join(sshd.folder, 'file')
    await writeFile(file, 'a line of text like many others\n'.repeat(2 * 1024 * 1024))
    const fs = new SshFileSystem(await connectTestHost(sshd), sshd.folder)

    const trust = ['-o', `UserKnownHostsFile=${join(sshd.folder, 'known_hosts')}`, '-i', sshd.keyFile]
    const shared = ['-F', 'none', '-o', `ControlPath=${join(sshd.folder, 'shared')}`]
    const [port, host] = [`Port=${sshd.port}`, `${sshd.username}@${sshd.host}`]
    const options = [...shared, ...trust, '-o', port]
    await run('ssh', [...options, '-o', 'ControlMaster=yes', '-o', 'ControlPersist=60', host, 'true'])
    const ratio = await work(fs, file, command => run('sftp', [...options, '-b', '-', host], { input: `${command}\n` }))
    await run('ssh', [...options, '-O', 'exit', host])
    return ratio
  } finally {
    await sshd.close()
  }
}
