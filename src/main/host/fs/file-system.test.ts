/*
 * Runs the same tests against two implementations of the file system interface, one for this
 * machine and one that works through SSH, so both have to behave alike. The SSH server is started
 * for the tests and sees the same disk. A test can therefore prepare files and check results with
 * Node.js directly, and use the tested file system for the steps between. One connection serves
 * all SSH tests, while each test gets an empty root of its own. The roots lie in a common base
 * folder, where there is also room for files outside of a root.
 */
import { execFileSync } from 'node:child_process'
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'

import { allowLogged } from '../../../../tests/support/logs.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { SshClientProxy } from '../ssh/index.ts'
import { connectTestHost } from '../ssh/testing.ts'
import { LocalFileSystem, SshFileSystem, type IFileSystem } from './index.ts'

const proxy = new SshClientProxy()
let sshd: Sshd

beforeAll(async () => {
  sshd = await startSshd()
  await connectTestHost(sshd, proxy)
})
afterAll(() => sshd.close())

describe.each([
  ['this machine', (folder: string): IFileSystem => new LocalFileSystem(folder)],
  ['an SSH host', (folder: string): IFileSystem => new SshFileSystem(proxy, folder)],
])('files on %s', (_, open) => {
  let base = ''
  let root = ''
  let fs: IFileSystem

  beforeAll(async () => {
    base = await mkdtemp(join(tmpdir(), 'tolvan-files-'))
  })
  afterAll(() => rm(base, { recursive: true, force: true }))
  beforeEach(async () => {
    root = await mkdtemp(join(base, 'root-'))
    fs = open(root)
  })

  /** Puts files below the root: their contents by path. */
  const put = async (files: Record<string, string | Buffer>) => {
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(root, path)), { recursive: true })
      await writeFile(join(root, path), content)
    }
  }

  test.each([
    'two words.txt',
    `it's "so".txt`,
    'grüße 🎉.txt',
    '-rf',
    'line\nbreak.txt',
    '$(touch hacked);`id`.txt',
    'back\\slash.txt',
    '*?[a].txt',
  ])('a file named %j can be listed, read, saved, copied, moved and removed', async name => {
    await put({ [name]: 'old' })
    // If the backslash in `back\slash.txt` were taken for a separator, `back` would have to be a
    // folder. This file stands in the way, so such a mistake makes the test fail.
    await writeFile(join(root, 'back'), 'another file')
    expect((await fs.list()).entries.map(entry => entry.path)).toContain(name)
    expect(await fs.read(name)).toMatchObject({ content: 'old', truncated: false })
    await fs.write(name, 'new')
    expect(await fs.stat(name)).toMatchObject({ path: name, type: 'file', size: 3 })
    expect(await fs.realPath(name)).toBe(join(root, name))
    await fs.mkdir('in/deep', { recursive: true })
    await fs.copyFile(name, 'copy 1')
    await fs.copyPath(name, 'copy 2')
    await fs.rename(name, 'in/deep/moved')
    // The name itself is gone after the move, so the three hits are the two copies and the moved
    // file. The search is in capitals because case doesn't count by default.
    expect(await fs.search('NEW')).toMatchObject({ total: 3 })
    for (const path of ['copy 1', 'copy 2', 'in/deep/moved'])
      expect(await readFile(join(root, path), 'utf8')).toBe('new')
    await fs.rename('copy 1', 'copy 3')
    // The name is used once more for an empty file, so that its removal is tested too. What
    // remains shows that no pattern or command in a name touched the neighbours.
    await put({ [name]: '' })
    expect(await fs.remove?.(name)).toEqual({ success: true })
    expect((await readdir(root)).toSorted()).toEqual(['back', 'copy 2', 'copy 3', 'in'])
  })

  test('a missing file with a backslash in its name is not taken for another one in a folder', async () => {
    await put({ 'lib/run.sh': 'theirs' })
    expect(await fs.stat('lib\\run.sh')).toBeUndefined()
    await fs.write('lib\\run.sh', 'mine')
    expect(await readFile(join(root, 'lib/run.sh'), 'utf8')).toBe('theirs')
    expect((await readdir(root)).toSorted()).toEqual(['lib', 'lib\\run.sh'])
  })

  test('saving what was read gives the same bytes, or the reader is warned', async () => {
    // The last text has 90,000 letters of two bytes each. These 180,000 bytes still fit into the
    // 204,800 that a read returns when no limit is given, so nothing is cut off.
    const texts = ['', 'no end', 'a\r\nb\nc\r\n', '\uFEFFmarked\n', 'nul \0 äöü 漢字 🎉\n', 'ä'.repeat(90_000)]
    for (const text of texts) {
      await put({ file: text })
      const { content, lossy, totalSize, mtime } = await fs.read('file')
      expect([lossy, totalSize]).toEqual([false, Buffer.byteLength(text)])
      // A reader can compare this time with a later one to notice a change, so both calls must
      // give exactly the same value.
      expect(await fs.stat('file')).toMatchObject({ mtime })
      expect(await fs.write('file', content)).toEqual({ success: true, bytesWritten: totalSize })
      expect(await readFile(join(root, 'file'), 'utf8')).toBe(text)
    }
    // Neither is valid UTF-8: the first has a lone byte for `ü`, the second begins with the two
    // bytes of a UTF-16 mark. Saving the decoded text would change the file, hence `lossy`
    // although nothing is cut off.
    for (const bytes of [Buffer.from('grün', 'latin1'), Buffer.from('\uFEFFwide', 'utf16le')]) {
      await put({ file: bytes })
      expect(await fs.read('file')).toMatchObject({ truncated: false, lossy: true })
    }
    // A text that was cut off counts as lossy as well: saving it would drop the last 95,200 of the
    // 300,000 bytes. With a limit as large as the file, below, it is whole again.
    await put({ file: 'x'.repeat(300_000) })
    expect(await fs.read('file')).toMatchObject({
      content: 'x'.repeat(204_800),
      truncated: true,
      totalSize: 300_000,
      lossy: true,
    })
    expect(await fs.read('file', 300_000)).toMatchObject({ truncated: false, lossy: false })
  })

  test('when several texts are saved at once, the last one is stored whole', async () => {
    // The last text is shorter than the first one in two rounds and as long in the other. If
    // writes overlapped, the end of a longer text could stay behind a shorter one. The file is
    // removed after each round, so each also tests its creation.
    for (const size of [100, 100_000, 10]) {
      await Promise.all(['a'.repeat(100_000), 'b'.repeat(5000), 'c'.repeat(size)].map(text => fs.write('new', text)))
      expect(await readFile(join(root, 'new'), 'utf8')).toBe('c'.repeat(size))
      await rm(join(root, 'new'))
    }
  })

  test('saving keeps a file executable and a link a link', async () => {
    await put({ 'tool.sh': 'a long first version' })
    // A new file would not get this mode by default, so the check below notices if saving puts a
    // fresh file in the place of the old one without taking over its mode.
    await chmod(join(root, 'tool.sh'), 0o750)
    await symlink('tool.sh', join(root, 'link'))
    await fs.write('link', 'short')
    expect(await readFile(join(root, 'tool.sh'), 'utf8')).toBe('short')
    expect((await fs.stat('tool.sh'))!.mode & 0o777).toBe(0o750)
    // The listing also proves that saving leaves no temporary file behind.
    expect(await readdir(root)).toEqual(['link', 'tool.sh'])
  })

  test('saving makes the folders that are missing, also for several files at once', async () => {
    const names = ['a', 'b', 'c', 'd', 'e']
    // All five need the same two folders. A write that finds a folder just made by another one
    // must go on and not fail.
    await Promise.all(names.map(name => fs.write(`new/folder/${name}`, name)))
    for (const name of names) expect(await readFile(join(root, 'new/folder', name), 'utf8')).toBe(name)
  })

  test('no path leads out of the root, and the root itself stays', async () => {
    await put({ file: 'safe' })
    // `folder/..` is the root again, and the second `..` leaves it, so this names `outside` beside
    // the root. It doesn't begin with `..`, so a look at the start of the path is not enough.
    const out = 'folder/../../outside'
    const attempts = [
      () => fs.list('..'),
      () => fs.read(out),
      () => fs.write(out, ''),
      () => fs.mkdir(out),
      () => fs.rename('file', out),
      () => fs.copyPath('file', out),
      () => fs.copyFile('file', out),
      () => fs.remove!(out),
      () => fs.realPath(out),
      () => fs.glob('../*'),
      () => fs.readImage!(`${out}.png`),
    ]
    for (const attempt of attempts) await expect(attempt()).rejects.toMatchObject({ code: 'PATH_ESCAPE' })
    // The question whether something exists is answered with false for such a path, where the
    // other calls throw.
    expect(await fs.exists(out)).toBe(false)
    // Each of these means the root itself. They don't lead out, so the removal reports a failure
    // in its result and doesn't throw.
    for (const path of ['', '.', 'folder/..'])
      expect(await fs.remove!(path, { recursive: true })).toMatchObject({ success: false })
    expect(await readdir(root)).toEqual(['file'])
  })

  test("no change follows a link out of the root or into git's folder, and reading reports such links", async () => {
    const outside = await mkdtemp(join(base, 'outside-'))
    await writeFile(join(outside, 'file'), 'mine')
    await put({ file: 'new', 'folder/in/file': 'new', '.git/config': 'mine' })
    // `folder/out` leads to the outside folder itself. The target of `missing` doesn't exist, so a
    // careless write through that link would create a file outside.
    const links = { link: 'file', 'folder/out': '', missing: 'missing' }
    for (const [name, target] of Object.entries(links)) await symlink(join(outside, target), join(root, name))
    // This link stays within the root, but writing through it would change git's configuration.
    await symlink('.git/config', join(root, 'settings'))

    const attempts = [
      ...['link', 'missing', 'folder/out/file', 'folder/out/new/file', 'settings'].map(
        path => () => fs.write(path, ''),
      ),
      () => fs.copyFile('file', 'link'),
      () => fs.copyPath('folder/in', 'folder/out'),
      () => fs.mkdir('folder/out/new', { recursive: true }),
      () => fs.rename('file', 'folder/out/new'),
      () => fs.rename('folder/out/file', 'taken'),
      () => fs.remove!('folder/out/file'),
    ]
    for (const attempt of attempts) await expect(attempt()).rejects.toMatchObject({ code: 'PATH_ESCAPE' })
    // One name is left, so none of the attempts created `missing` or `new` outside, or moved
    // `file` away.
    expect(await readdir(outside)).toEqual(['file'])
    expect(await readFile(join(outside, 'file'), 'utf8')).toBe('mine')
    expect(await readFile(join(root, '.git/config'), 'utf8')).toBe('mine')

    // Reading may follow a link out of the root, but must name the real place. An ordinary file
    // has no such property at all.
    expect(await fs.read('link')).toMatchObject({ content: 'mine', linkTarget: join(outside, 'file') })
    expect(await fs.read('file')).not.toHaveProperty('linkTarget')
    // Removing the link changes only the root and is allowed, unlike the removal of
    // `folder/out/file` above, which would reach through it.
    expect(await fs.remove!('folder/out')).toEqual({ success: true })
  })

  test('failures say what is wrong', async () => {
    // Only a local file system logs it.
    allowLogged(/Failed to write file pipe/)
    await mkdir(join(root, 'folder'))
    await expect(fs.read('missing')).rejects.toMatchObject({ name: 'FileSystemError', code: 'NOT_FOUND' })
    await expect(fs.read('folder')).rejects.toMatchObject({
      code: 'IS_DIRECTORY',
      message: 'Path is a directory: folder',
    })
    execFileSync('mkfifo', [join(root, 'pipe')])
    await expect(fs.read('pipe')).rejects.toThrow('Not a regular file')
    await expect(fs.write('pipe', '')).rejects.toThrow(/Not a regular file|Failed to write file/)
    // A missing file is an error only for a call that needs its content. `stat` gives undefined,
    // `exists` gives false, and `remove` tells the reason in its result.
    expect(await fs.stat('missing')).toBeUndefined()
    expect(await fs.exists('missing')).toBe(false)
    expect(await fs.remove!('missing')).toEqual({ success: false, error: 'File not found: missing' })
    expect(await fs.remove!('folder')).toEqual({ success: false, error: 'Path is a directory: folder' })
    expect(await fs.remove!('folder', { recursive: true })).toEqual({ success: true })
    await expect(fs.copyPath('missing', 'x')).rejects.toThrow()
    await expect(fs.rename('missing', 'x')).rejects.toThrow()
  })

  test('moving never replaces anything', async () => {
    await put({ 'a.txt': 'a', 'b.txt': 'b', 'full/c.txt': 'c' })
    // A link to nowhere also counts as something. A check that follows links would find nothing
    // there, and the move would replace the link.
    await symlink('nowhere', join(root, 'link'))
    for (const target of ['b.txt', 'full', 'link'])
      await expect(fs.rename('a.txt', target)).rejects.toMatchObject({ code: 'ALREADY_EXISTS' })
    await fs.rename('full', 'moved')
    expect(await readFile(join(root, 'moved/c.txt'), 'utf8')).toBe('c')

    // Both want the same free name at the same moment. If each only looked first and moved then,
    // both could succeed and one text would be lost. Which one wins is open, so the results are
    // sorted.
    const moves = await Promise.allSettled(['a.txt', 'b.txt'].map(path => fs.rename(path, 'moved/both')))
    expect(moves.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected'])
  })

  test('copying a folder onto another puts its files into it', async () => {
    await put({ 'from/a': 'new', 'from/in/.b': 'new', 'to/a': 'old', 'to/c': 'kept' })
    // Nobody may write to this file. If its copy gets the same mode, the second round has to
    // replace a file that it can't open for writing.
    await chmod(join(root, 'from/a'), 0o444)
    await symlink('a', join(root, 'from/link'))
    await symlink(join(root, 'from/in'), join(root, 'from/far'))
    // The second time, everything is there already.
    for (let time = 0; time < 2; time++) await fs.copyPath('from', 'to')
    expect((await readdir(join(root, 'to'), { recursive: true })).toSorted()).toEqual([
      'a',
      'c',
      'far',
      'far/.b',
      'in',
      'in/.b',
      'link',
    ])
    expect(await readFile(join(root, 'to/link'), 'utf8')).toBe('new')
    // Copying a link onto itself must fail before anything is removed, or else the link would be
    // lost.
    await expect(fs.copyPath('to/link', 'to/link')).rejects.toThrow()
    expect(await readFile(join(root, 'to/link'), 'utf8')).toBe('new')
  })

  test('a link is removed, but not its target', async () => {
    await put({ 'folder/file': '' })
    // The removal is recursive, which must not reach through the first link into `folder`. The
    // second has no target, yet must be found and removed.
    for (const [name, target] of Object.entries({ 'to-folder': 'folder', dangling: 'nowhere' })) {
      await symlink(target, join(root, name))
      expect(await fs.remove!(name, { recursive: true })).toEqual({ success: true })
    }
    expect(await readdir(root, { recursive: true })).toEqual(['folder', 'folder/file'])
  })

  test('a listing has types, sizes and times, and hidden names only on request', async () => {
    await put({ 'src/a.ts': 'abc', 'src/.env': '', 'src/in/b.ts': '' })
    await symlink('in', join(root, 'src/link'))
    const { entries, total, truncated } = await fs.list('src')
    // A link is listed as a file even if it leads to a folder. `.env` is missing here and isn't
    // counted in the total either.
    expect(entries.map(({ path, type }) => `${path} ${type}`).toSorted()).toEqual([
      'src/a.ts file',
      'src/in dir',
      'src/link file',
    ])
    expect([total, truncated]).toEqual([3, false])
    const file = entries.find(entry => entry.path === 'src/a.ts')!
    // The mode includes the type: 0o100000 marks a regular file, and 0o644 are its permissions.
    expect(file).toMatchObject({ size: 3, mode: 0o100644 })
    // Times are in milliseconds. A value in seconds would be far off.
    expect(Math.abs(Date.now() - file.mtime)).toBeLessThan(60_000)
    const listed = async (path: string, options: object) =>
      (await fs.list(path, options)).entries.map(entry => entry.path).toSorted()
    expect(await listed('src/', { includeHidden: true })).toContain('src/.env')
    expect(await listed('src', { filter: '^a' })).toEqual(['src/a.ts'])
    // The filter is a regular expression. One that can't be parsed gives an empty list, not an
    // error.
    expect(await listed('src', { filter: '(' })).toEqual([])
    for (const path of ['', '.', 'src/..']) expect(await listed(path, {})).toEqual(['src'])
    expect(await fs.list('src', { maxEntries: 2 })).toMatchObject({
      entries: { length: 2 },
      truncated: true,
      truncateReason: 'maxEntries',
    })
  })

  test('a search finds plain text with its place', async () => {
    await put({
      'a.ts': 'first\r\n  const Größe = f(x)*2; f(x)*2\r\n',
      'src/b.ts': 'F(X)*2',
      'src/c.md': 'f(x)*2',
      'src/-v': 'nothing',
    })
    const places = async (...args: Parameters<IFileSystem['search']>) =>
      (await fs.search(...args)).matches.map(match => `${match.filePath}:${match.line}:${match.column}`).toSorted()
    // Columns start at 1 and count characters: two spaces, `const `, `Größe` and ` = ` take 16, so
    // the hit is at 17. Counted in UTF-8 bytes it would be 19, since `ö` and `ß` have two each.
    // The second hit on the line isn't reported.
    expect(await places('f(x)*2')).toEqual(['a.ts:2:17', 'src/b.ts:1:1', 'src/c.md:1:1'])
    expect(await places('f(x)*2', { caseSensitive: true, fileExtensions: ['ts'] })).toEqual(['a.ts:2:17'])
    // Capitals are compared letter by letter, so `SS` doesn't match `ß`, while `GRÖ` in the next
    // line is found at column 9.
    expect(await places('ignored', { pattern: 'GRÖSSE', caseSensitive: false })).toEqual([])
    expect(await places('GRÖ')).toEqual(['a.ts:2:9'])
    // No file contains this text, though one has it as its name. A search program that took it for
    // an option could answer with other lines.
    expect(await places('-v')).toEqual([])
    expect(await places('f(x)', { filePattern: 'c.md' })).toEqual(['src/c.md:1:1'])
    // The spaces before the line and the `\r` at its end are cut off, but the column still counts
    // the spaces.
    expect((await fs.search('größe')).matches).toEqual([
      expect.objectContaining({ content: 'const Größe = f(x)*2; f(x)*2', preview: 'const Größe = f(x)*2; f(x)*2' }),
    ])
    // The total counts the hits that are returned, 5 of 20, so only `truncated` tells that there
    // are more.
    await put({ many: 'hit\n'.repeat(20) })
    expect(await fs.search('hit', { maxResults: 5 })).toMatchObject({ total: 5, truncated: true })
  })

  test('patterns match names and are never run by a shell', async () => {
    await put({ '.env': '', '.env.local': '', 'a.txt': '', 'b c.txt': '', 'in/d.txt': '', $HOME: '' })
    const globbed = async (...args: Parameters<IFileSystem['glob']>) => (await fs.glob(...args)).toSorted()
    for (const pattern of ['*.txt', './*.txt']) expect(await globbed(pattern)).toEqual(['a.txt', 'b c.txt'])
    // Hidden names match if the pattern itself starts with a dot. For `*env*` they have to be
    // asked for with `dot`.
    expect(await globbed('.env*')).toEqual(['.env', '.env.local'])
    expect(await globbed('*env*')).toEqual([])
    expect(await globbed('*env*', { dot: true })).toEqual(['.env', '.env.local'])
    expect(await globbed('[ab]*', { cwd: '.' })).toEqual(['a.txt', 'b c.txt'])
    // The result is relative to `cwd`, so it is `d.txt` here and `in/d.txt` for the next pattern,
    // which starts at the root.
    expect(await globbed('*', { cwd: 'in' })).toEqual(['d.txt'])
    expect(await globbed('in/*')).toEqual(['in/d.txt'])
    expect(await globbed('$HOM?')).toEqual(['$HOME'])
    expect(await globbed('*; touch hacked')).toEqual([])
    expect(await globbed('*$(touch hacked)')).toEqual([])
    expect(await readdir(root)).not.toContain('hacked')
  })

  test('images come as data URLs', async () => {
    // The extension counts in capitals too. The bytes 1, 2, 3 become `AQID` in base64, and the
    // size is that of the file, not of the encoded text.
    await put({ 'dot.PNG': Buffer.from([1, 2, 3]), 'notes.txt': '' })
    expect(await fs.readImage!('dot.PNG')).toEqual({
      success: true,
      dataUrl: 'data:image/png;base64,AQID',
      mimeType: 'image/png',
      size: 3,
    })
    expect(await fs.readImage!('notes.txt')).toMatchObject({
      success: false,
      error: expect.stringContaining('Unsupported image format: .txt'),
    })
  })

  test('a missing project configuration is created, and only JSON is saved', async () => {
    const first = await fs.getProjectConfig!()
    expect(first).toEqual({ success: true, content: await readFile(join(root, '.tolvan.json'), 'utf8') })
    // The text is checked before anything is written, so the next read still gives the old
    // content.
    expect(await fs.saveProjectConfig!('{ "tmux": ')).toEqual({ success: false, error: 'Invalid JSON format' })
    expect(await fs.getProjectConfig!()).toEqual(first)
    // This is longer than the 204,800 bytes of an ordinary read. The configuration must come back
    // whole all the same.
    const long = JSON.stringify({ shellSetup: 'x'.repeat(300_000) })
    expect(await fs.saveProjectConfig!(long)).toMatchObject({ success: true })
    expect(await fs.getProjectConfig!()).toEqual({ success: true, content: long })
    await rm(root, { recursive: true })
    expect(await fs.getProjectConfig!()).toMatchObject({ success: false })
    expect(await readdir(base)).not.toContain(root)
  })
})
