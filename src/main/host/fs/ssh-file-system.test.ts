import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { WatchEvent } from '#shared/events.ts'

import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { SshClientProxy } from '../ssh/index.ts'
import { connectTestHost } from '../ssh/testing.ts'
import { LocalFileSystem, SshFileSystem } from './index.ts'

const proxy = new SshClientProxy()
let sshd: Sshd
let base = ''
let root = ''
let fs: SshFileSystem

beforeAll(async () => {
  sshd = await startSshd()
  base = await mkdtemp(join(tmpdir(), 'tolvan-remote-'))
  await connectTestHost(sshd, proxy)
})
afterAll(async () => {
  await sshd.close()
  await rm(base, { recursive: true })
})
beforeEach(async () => {
  root = await mkdtemp(join(base, 'root-'))
  fs = new SshFileSystem(proxy, root)
})

test('a file is read completely from a host that sends less than was requested', async () => {
  const text = Array.from({ length: 15_000 }, (_, i) => String(i).padStart(9, '0')).join('\n')
  await writeFile(join(root, 'file.svg'), text)
  const sftp = await proxy.getSftp()
  const read = sftp.read.bind(sftp)
  const short = vi
    .spyOn(sftp, 'read')
    .mockImplementation((handle, buffer, offset, length, ...others) =>
      read(handle, buffer, offset, Math.min(length, 10_000), ...others),
    )
  onTestFinished(() => short.mockRestore())
  expect(await fs.read('file.svg')).toMatchObject({
    content: text,
    truncated: false,
    totalSize: text.length,
    lossy: false,
  })
  expect(await fs.readImage('file.svg')).toMatchObject({ size: text.length })
})

test('a file that grew while it was opened is marked as truncated', async () => {
  await writeFile(join(root, 'file'), 'old')
  const sftp = await proxy.getSftp()
  const open = sftp.open.bind(sftp) as (...args: unknown[]) => void
  const late = vi
    .spyOn(sftp, 'open')
    .mockImplementation((...args: unknown[]) => void writeFile(join(root, 'file'), 'newer').then(() => open(...args)))
  onTestFinished(() => late.mockRestore())
  expect(await fs.read('file')).toMatchObject({ content: 'new', truncated: true, totalSize: 5, lossy: true })
})

test.each([true, false])(
  'a text has the same bytes as on this machine, with a shell that is free: %s',
  async isFree => {
    const free = vi.spyOn(proxy, 'hasFreeShells', 'get').mockReturnValue(isFree)
    onTestFinished(() => free.mockRestore())
    const texts = ['', '\n\n', '\uFEFFa\r\nb\0c', '\x1etolvan\x1e', 'is \uFFFD text', '12345678ä', '1234567ä', 'ä€𝄞']
    const files = [...texts.map(text => Buffer.from(text)), Buffer.from([0xf0, 0x9f, 0x98]), Buffer.from([0xe4])]
    const here = new LocalFileSystem(root)
    for (const [index, bytes] of files.entries()) {
      const name = `it's $${index}`
      await writeFile(join(root, name), bytes)
      const { mtime, ...expected } = await here.read(name, 9)
      expect(await fs.read(name, 9)).toEqual({ ...expected, mtime: Math.floor(mtime / 1000) * 1000 })
    }
  },
)

test('a connection that is lost while saving leaves the old text or no file, and the next one is used from then on', async () => {
  await writeFile(join(root, 'file'), 'old')
  for (const name of ['file', 'new']) {
    const sftp = await proxy.getSftp()
    const write = sftp.write.bind(sftp)
    vi.spyOn(sftp, 'write').mockImplementation((...args) => void sshd.cut().then(() => write(...args)))
    await expect(fs.write(name, 'new')).rejects.toMatchObject({ code: 'CONNECTION_ERROR' })
    await vi.waitFor(() => expect(fs.read('file')).rejects.toThrow('SSH connection is not available'))

    await connectTestHost(sshd, proxy)
    expect(await fs.read('file')).toMatchObject({ content: 'old' })
    await vi.waitFor(async () => expect(await readdir(root)).toEqual(['file']))
  }
})

test('a failed file session is opened again', async () => {
  const sftp = await proxy.getSftp()
  sftp.emit('error', new Error('Malformed packet'))
  sftp.end()
  await once(sftp, 'close')
  expect(await fs.list()).toMatchObject({ total: 0 })
})

test('a host that cannot replace a file has it written in place', async () => {
  const file = join(root, 'file')
  await writeFile(file, 'old')
  const { ino } = await stat(file)
  const refusal = vi.spyOn(await proxy.getSftp(), 'ext_openssh_rename').mockImplementation(() => {
    throw new Error('Server does not support this extended request')
  })
  onTestFinished(() => refusal.mockRestore())
  for (const text of ['a longer text', 'short']) {
    await fs.write('file', text)
    expect(await readFile(file, 'utf8')).toBe(text)
  }
  expect((await stat(file)).ino).toBe(ino)
  expect(await readdir(root)).toEqual(['file'])
})

test('a full disk leaves the old text or no file, and is named as the reason', async () => {
  await writeFile(join(root, 'file'), 'old')
  const sftp = await proxy.getSftp()
  const full = vi
    .spyOn(sftp, 'write')
    .mockImplementation((_handle, _buffer, _offset, _length, _position, done) =>
      done?.(Object.assign(new Error('Failure'), { code: 4 })),
    )
  onTestFinished(() => full.mockRestore())
  for (const name of ['file', 'new']) {
    await expect(fs.write(name, 'text')).rejects.toThrow(`The host could not write ${name}. Its disk may be full`)
  }
  expect(await readFile(join(root, 'file'), 'utf8')).toBe('old')
  expect(await readdir(root)).toEqual(['file'])
})

test('a refusal by the host is reported', async () => {
  // Even root may not write here.
  const system = new SshFileSystem(proxy, '/proc/sys/kernel')
  await expect(system.write('ostype', 'x')).rejects.toMatchObject({
    code: 'PERMISSION_DENIED',
    message: 'Permission denied: /proc/sys/kernel/ostype',
  })
  await expect(fs.list('missing')).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: `File or directory not found: ${root}/missing`,
  })
  await expect(fs.realPath('missing')).rejects.toThrow('realpath failed: ')
  await expect(fs.copyPath('missing', 'x')).rejects.toThrow('Failed to copy path: ')
  await expect(fs.copyFile('missing', 'x')).rejects.toThrow(/^Failed to copy file: [^]*\S$/)
})

test('absolute paths are taken within the root, and all from the root of the host', async () => {
  await writeFile(join(root, 'file'), 'text')
  const host = new SshFileSystem(proxy, '/')
  for (const files of [fs, host]) expect(await files.read(`${root}/file`)).toMatchObject({ content: 'text' })
  expect((await host.list(root)).entries.map(entry => entry.path)).toEqual([`${root}/file`])
  await expect(fs.stat(base)).rejects.toMatchObject({ code: 'PATH_ESCAPE' })
})

test('a listing has folders first, and is cut after sorting', async () => {
  for (const name of ['z', 'node_modules']) await mkdir(join(root, name))
  for (const name of ['b', 'a', 'node_modules/x']) await writeFile(join(root, name), '')
  const { entries, ...result } = await fs.list('', { maxEntries: 3 })
  expect(entries.map(entry => entry.path)).toEqual(['node_modules', 'z', 'a'])
  expect(result).toMatchObject({ total: 4, truncated: true, truncateReason: 'maxEntries' })
})

test('images have a limit', async () => {
  await writeFile(join(root, 'a.png'), '')
  expect(await fs.readImage('a.png')).toEqual({ success: false, error: 'Image file is empty' })
  await truncate(join(root, 'a.png'), 6_000_000)
  expect(await fs.readImage('a.png')).toEqual({
    success: false,
    error: 'Image too large: 6000000 bytes (max 5242880)',
  })
})

test('a file of this machine is copied to the host', async () => {
  const bytes = Buffer.alloc(5_000_001, 'not all the same ')
  await writeFile(join(base, 'local'), bytes)
  await fs.copyLocalFile(join(base, 'local'), 'new folder/copy')
  expect(bytes.equals(await readFile(join(root, 'new folder/copy')))).toBe(true)
})

test('watched folders report new and deleted entries after the first listing', async () => {
  await mkdir(join(root, 'in'))
  await writeFile(join(root, 'old'), '')
  await writeFile(join(root, 'in/other'), '')
  const events: WatchEvent[] = []
  const watcher = fs.watch(batch => events.push(...batch), { debounceMs: 20 })
  onTestFinished(() => watcher.close())
  await watcher.update(['', 'missing'])

  await rm(join(root, 'old'))
  await writeFile(join(root, 'in/unseen'), '')
  await mkdir(join(root, '.new'))
  await vi.waitFor(() => expect(events).toHaveLength(2))
  expect(events).toEqual(
    expect.arrayContaining([
      { type: 'create', entryType: 'directory', path: '.new' },
      { type: 'delete', entryType: 'file', path: 'old' },
    ]),
  )
})
