import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, expect, test, vi } from 'vitest'

import { resolveGitExecutable } from './git-executable.ts'
import { LocalExecutionContext } from './local.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-exec-'))
afterAll(() => rmSync(folder, { recursive: true }))

const context = new LocalExecutionContext({ root: folder })
const sh = (script: string) => ['-c', script]

test('the chosen git is the first that exists', () => {
  const own = join(folder, 'git')
  writeFileSync(own, '')
  expect(resolveGitExecutable(` ${own} `, ['/usr/bin/git'])).toBe(own)
  expect(resolveGitExecutable('/missing', [folder, own])).toBe(own)
  expect(resolveGitExecutable('', ['/missing'])).toBe('git')
})

test('a command runs in the root, with its arguments untouched and its variables laid over', async () => {
  const text = `it's "$HOME" \n äöü`
  const { stdout } = await context.exec('sh', ['-c', 'pwd; printf "%s" "$1$EXTRA"', 'sh', text], {
    env: { EXTRA: '!' },
  })
  expect(stdout).toBe(`${folder}\n${text}!`)
  await expect(context.exec('git', ['--version'])).resolves.toMatchObject({ stdout: /^git version/ })
})

test.each([
  ['a status', sh('echo out; echo why >&2; exit 3'), {}, { code: 3, killed: false, stdout: 'out\n', stderr: 'why\n' }],
  ['a signal', sh('kill -KILL $$'), {}, { code: undefined, killed: false }],
  ['too much output', sh('yes'), { maxBuffer: 1000 }, { killed: true }],
  ['a hung program', sh('trap "" TERM; exec sleep 100'), { timeout: 200 }, { killed: true }],
])('%s fails with what was read', async (_, args, options, failure) => {
  await expect(context.exec('sh', args, options)).rejects.toMatchObject({ name: 'ExecError', ...failure })
})

test('a program or folder that is missing is named', async () => {
  await expect(context.exec('no-such-program')).rejects.toMatchObject({ code: 'ENOENT', message: /no-such-program/ })
  const gone = new LocalExecutionContext({ root: join(folder, 'gone') })
  await expect(gone.execStreaming('sh', [], () => {})).rejects.toThrow(/no such folder.*gone/)
})

test('streamed output ends when the caller has enough', async () => {
  const chunks: string[] = []
  await context.execStreaming('yes', ['ä'], chunk => {
    chunks.push(chunk)
    return false
  })
  expect(chunks.join('')).toMatch(/^(ä\n)+ä?$/)
  await expect(
    context.execStreaming('yes', [], () => {
      throw new Error('bad line')
    }),
  ).rejects.toThrow('bad line')
})

test('cancelling ends the command, whoever does it', async () => {
  const reason = new Error('closed by the person')
  await expect(context.exec('sleep', ['100'], { signal: AbortSignal.abort(reason) })).rejects.toBe(reason)

  const caller = new AbortController()
  const cancelled = context.exec('sleep', ['100'], { signal: caller.signal })
  caller.abort(reason)
  await expect(cancelled).rejects.toBe(reason)

  const own = new LocalExecutionContext()
  const disposed = own.execStreaming('sh', sh('echo $$; exec sleep 100'), () => own.dispose())
  await expect(disposed).rejects.toMatchObject({ name: 'AbortError', message: 'Aborted' })
})

test('git leaves the terminal of its caller, and what it started ends with it', async () => {
  const groupOf = 'ps -o pgid= -p'
  let printed = ''
  const hang = `alias.hang=!sleep 100 & echo $! $(${groupOf} $$); wait`
  await context.execStreaming('git', ['-c', hang, 'hang'], chunk => {
    printed += chunk
    return false
  })
  const [started = 0, group] = printed.trim().split(/\s+/).map(Number)
  const own = await context.exec('sh', sh(`${groupOf} ${process.pid}`))
  expect(group).not.toBe(Number(own.stdout))
  await vi.waitFor(async () => {
    const { stdout } = await context.exec('sh', sh(`ps -o stat= -p ${started} | grep -v Z || true`))
    expect(stdout).toBe('')
  })
})
