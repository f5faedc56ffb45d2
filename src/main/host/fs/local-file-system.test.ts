import { execFile } from 'node:child_process'
import {
  chmod,
  chown,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  truncate,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { LocalFileSystem } from './index.ts'

let root = ''
let fs: LocalFileSystem

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'tolvan-local-'))
  fs = new LocalFileSystem(root)
})
afterEach(() => rm(root, { recursive: true, force: true }))

async function put(...paths: string[]) {
  for (const path of paths) {
    await mkdir(dirname(join(root, path)), { recursive: true })
    await writeFile(join(root, path), `text of ${path}`)
  }
}

test('a recursive listing is depth first, skips the output of tools and keeps to its limits', async () => {
  await put('a/b/c', 'a/d', 'node_modules/lib/index.js', '.git/HEAD', 'dist', 'e')
  const { entries } = await fs.list('', { recursive: true, includeHidden: true })
  const paths = entries.map(entry => entry.path)
  expect(paths.toSorted()).toEqual(['a', 'a/b', 'a/b/c', 'a/d', 'e'])
  expect(paths[paths.indexOf('a/b') + 1]).toBe('a/b/c')

  await Promise.all(Array.from({ length: 250 }, (_, i) => writeFile(join(root, `a/b/${i}`), '')))
  expect(await fs.list('', { recursive: true, maxEntries: 99 })).toMatchObject({
    total: 99,
    truncated: true,
    truncateReason: 'maxEntries',
  })
  expect(await fs.list('missing')).toMatchObject({ entries: [], truncated: false })
})

test('a leading "/" means the root, which is never removed', async () => {
  await put('a')
  expect(await fs.read('/a')).toMatchObject({ content: 'text of a' })
  expect(await fs.remove('/', { recursive: true })).toMatchObject({ success: false })
  expect(await fs.exists('a')).toBe(true)
})

test('a search passes over ignored folders, binary files and all that follows a NUL character', async () => {
  await put('.gitignore', 'kept/.env', 'ignored/a', 'dist/b', '.hidden/c', 'kept/picture.svg', 'kept/in/d')
  await writeFile(join(root, '.gitignore'), 'ignored\n')
  await writeFile(join(root, 'kept/mixed'), 'text 1\n\n text 2 \n\0 text 3\ntext 4')
  const expected = ['kept/.env:1', 'kept/in/d:1', 'kept/mixed:1', 'kept/mixed:3']
  const found = async () => {
    const { matches, filesSearched } = await fs.search('TEXT')
    expect(filesSearched).toBe(4)
    return matches.map(match => `${match.filePath}:${match.line}`).toSorted()
  }
  expect(await found()).toEqual(expected)
  // A gigabyte without a line break, as in the image of a disk.
  await truncate(join(root, 'kept/mixed'), 2 ** 30)
  expect(await found()).toEqual(expected)
  // Without the programs that make it quick, as on Windows.
  vi.stubEnv('PATH', '')
  expect(await found()).toEqual(expected)
  vi.unstubAllEnvs()
})

test("a stranger's rules for ignored folders do not stop a search", async () => {
  await put(`${'a'.repeat(200)}/b`)
  await writeFile(join(root, '.gitignore'), `${'*a'.repeat(12)}c\n`)
  expect(await fs.search('text')).toMatchObject({ total: 1 })
})

test('text in a line longer than one block is found, also across the end of a block', async () => {
  await writeFile(join(root, 'long'), `first\n${'ä'.repeat(32_766)}needle${'x'.repeat(100_000)}needle\nlast needle`)
  const { matches } = await fs.search('Needle')
  expect(matches.map(({ line, column }) => [line, column])).toEqual([
    [2, 32_767],
    [3, 6],
  ])
  expect(matches[0]!.preview).toHaveLength(200)
})

/** Runs a script with `fs` and the functions of this module in a process with these limits, and returns its output. */
async function runLimited(limits: string, script: string): Promise<string> {
  const preparation = `
    import { LocalFileSystem, readTextFile } from ${JSON.stringify(join(import.meta.dirname, 'index.ts'))}
    const fs = new LocalFileSystem(${JSON.stringify(root)})`
  const line = `${limits}; exec "$0" --input-type=module -e "$1"`
  const { stdout } = await promisify(execFile)('bash', ['-c', line, process.execPath, `${preparation}\n${script}`])
  return stdout
}

test('on a full disk a file keeps its old text, and no part of a new one stays', async () => {
  await writeFile(join(root, 'old'), 'old')
  // A limit on the size of files fails like a full disk.
  const output = await runLimited(
    `trap '' XFSZ; ulimit -f 4`,
    `for (const name of ['old', 'new']) await fs.write(name, 'new'.repeat(10_000)).catch(error => console.log(error.message))`,
  )
  expect(output).toBe('Failed to write file: old (file too large)\nFailed to write file: new (file too large)\n')
  expect(await readdir(root)).toEqual(['old'])
  expect(await readFile(join(root, 'old'), 'utf8')).toBe('old')
})

test.runIf(process.platform === 'linux')('a link to an endless file does not fill the memory', async () => {
  await symlink('/proc/self/pagemap', join(root, 'endless.png'))
  const output = await runLimited(
    'ulimit -v 4000000',
    `const { truncated, totalSize } = await fs.read('endless.png')
    const { error } = await fs.readImage('endless.png')
    const whole = await readTextFile(${JSON.stringify(join(root, 'endless.png'))}).catch(({ message }) => message)
    console.log(JSON.stringify([truncated, totalSize, error, whole]))`,
  )
  expect(JSON.parse(output)).toEqual([
    true,
    0,
    expect.stringContaining('Image too large'),
    expect.stringContaining('is longer than 64 MB'),
  ])
})

test('a reader never sees half a text, and a file keeps its permissions and its other names', async () => {
  const [one, two] = ['a'.repeat(300_000), 'b'.repeat(200_000)]
  const file = join(root, 'file')
  await writeFile(file, one)
  await chmod(file, 0o750)
  const done = new AbortController()
  const seen = new Set<string>()
  const reading = (async () => {
    while (!done.signal.aborted) seen.add(await readFile(file, 'utf8'))
  })()
  for (let i = 0; i < 20; i++) await fs.write('file', i % 2 ? one : two)
  done.abort()
  await reading
  expect([...seen].filter(text => text !== one && text !== two)).toEqual([])
  expect((await stat(file)).mode & 0o777).toBe(0o750)

  await link(file, join(root, 'second'))
  await fs.write('file', 'linked')
  expect(await readFile(join(root, 'second'), 'utf8')).toBe('linked')
  expect(await readdir(root)).toEqual(['file', 'second'])
})

test('files that the person may not change stay as they are', async () => {
  expectLogged(/Failed to write file mine/, /Failed to create directory/)
  await put('mine', 'closed/file')
  await chmod(root, 0o555)
  await chmod(join(root, 'mine'), 0o444)
  const isRoot = process.getuid!() === 0
  const nobody = 65_534
  if (isRoot) {
    await chown(join(root, 'mine'), nobody, nobody)
    process.seteuid!(nobody) // Root has access to everything.
  }
  try {
    await expect(fs.write('mine', 'new')).rejects.toMatchObject({
      code: 'PERMISSION_DENIED',
      message: 'Failed to write file: mine (permission denied)',
    })
    await expect(fs.write('folder/file', '')).rejects.toMatchObject({
      code: 'PERMISSION_DENIED',
      message: `Failed to create directory: ${join(root, 'folder')}`,
    })
    expect(await fs.remove('mine')).toEqual({ success: false, error: 'Permission denied: mine' })
  } finally {
    if (isRoot) process.seteuid!(0)
    await chmod(root, 0o755)
  }
  expect((await stat(join(root, 'mine'))).mode & 0o777).toBe(0o444)
})

test('files from elsewhere are copied in, attachments under a free name', async () => {
  const elsewhere = await mkdtemp(join(tmpdir(), 'tolvan-elsewhere-'))
  const shot = join(elsewhere, 'Shot.PNG')
  await writeFile(shot, 'image')
  try {
    await fs.importLocalPath(elsewhere, 'in/here')
    expect(await readdir(join(root, 'in/here'))).toEqual(['Shot.PNG'])
    expect(await fs.saveAttachment(shot)).toEqual({
      success: true,
      absPath: join(root, '.tolvan/attachments/Shot.PNG'),
      relPath: '.tolvan/attachments/Shot.PNG',
      fileName: 'Shot.PNG',
    })
    expect(await fs.saveAttachment(shot)).toMatchObject({ fileName: 'Shot-1.PNG' })
    expect(await fs.saveAttachment(shot, '../../..')).toMatchObject({ success: false })
    expect(await fs.saveAttachment(`${shot}.missing`)).toEqual({ success: false, error: 'Source file not found' })
    await writeFile(join(elsewhere, 'icon.ico'), '')
    expect(await fs.saveAttachment(join(elsewhere, 'icon.ico'))).toEqual({
      success: false,
      error: 'Unsupported attachment type',
    })
  } finally {
    await rm(elsewhere, { recursive: true })
  }
})
