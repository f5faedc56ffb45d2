import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { beforeEach, describe, expect, test, vi } from 'vitest'

import type { ServiceReply } from '../../../../tests/support/http-service.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { startPublicRepositories } from '../../../../tests/support/public-repositories.ts'
import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { moveFormerLinks, skillsController as skills } from './index.ts'

let github: Awaited<ReturnType<typeof startPublicRepositories>>
let home: string

beforeEach(async () => {
  github = await startPublicRepositories()
  const closeDatabase = freshDatabase()
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  home = mkdtempSync(join(tmpdir(), 'tolvan-skills-'))
  for (const [name, value] of Object.entries({ ...github.env, HOME: home })) vi.stubEnv(name, value)
  return async () => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
    closeDatabase()
    await github.close()
  }
})

const at = (...path: string[]) => join(home, ...path)
const ours = (...path: string[]) => at('.agentskills', ...path)
function put(path: string, text = '') {
  mkdirSync(dirname(at(path)), { recursive: true })
  writeFileSync(at(path), text)
}
const about = (description: string) => `---\nname: x\ndescription: ${description}\n---\nDo it.\n`

async function data<T>(answer: Promise<{ success: true; data: T } | { success: false; error: string }>): Promise<T> {
  const result = await answer
  if (!result.success) throw new Error(result.error)
  return result.data
}
const catalog = async () => (await data(skills.getCatalog())).skills
const find = async (id: string) => (await catalog()).filter(skill => skill.id === id)
const create = (name: string, description = 'd', content = '') => data(skills.create({ name, description, content }))
const assign = (skillId: string, agentIds: string[], projectIds: string[] = []) =>
  skills.saveAssignment({ skillId, agentIds, projectIds })

describe('a new skill', () => {
  test('is a folder with the text that the person gave', async () => {
    const text = '---\nname: "hello"\ndescription: "say \\"hi\\""\n---\n\n# hello\n\nsay "hi"\n\n'
    const skill = await create('hello', 'say "hi"')
    expect(readFileSync(ours('hello/SKILL.md'), 'utf8')).toBe(text)
    expect(skill).toMatchObject({ id: 'hello', description: 'say "hi"', installed: true, localPath: ours('hello') })
    expect(await find('hello')).toEqual([skill])

    await create('two', 'a\\b\n\tname: other', ' Body \n')
    expect(readFileSync(ours('two/SKILL.md'), 'utf8')).toMatch(/\n---\n\nBody\n$/)
    expect(await find('two')).toMatchObject([{ displayName: 'two', description: 'a\\b name: other' }])
  })

  test('needs a free and valid name, and leaves nothing after a failure', async () => {
    await create('hello')
    expectLogged(/Failed to create skill/)
    await expect(create('hello')).rejects.toThrow('Skill "hello" already exists')
    await expect(create('../x')).rejects.toThrow('Invalid skill name. Use lowercase letters')
    mkdirSync(ours('.tolvan'), { recursive: true })
    const [first, second] = await Promise.allSettled([create('twin'), create('twin')])
    expect([first.status, second.status]).toEqual(['fulfilled', 'rejected'])
    expect(readdirSync(ours()).toSorted()).toEqual(['.tolvan', 'hello', 'twin'])
    expect(readdirSync(ours('.tolvan'))).toEqual([])
  })
})

test('the catalog has 45 entries, and everything that is on this machine takes the place of those of its name', async () => {
  expect(await catalog()).toHaveLength(45)
  put('.agentskills/pdf/SKILL.md', about('mine'))
  put('.codex/skills/pdf/SKILL.md', about('codex'))
  put('.agentskills/empty/notes.md')
  put('.cursor/skills/empty/SKILL.md', '---\ndescription: from cursor\n---\n')
  put('.agentskills/.hidden/SKILL.md', about('hidden'))
  put('.claude/commands/command.md', about('a file'))
  put('.claude/skills/constructor/SKILL.md', about('x'))
  expectLogged(/Skipping skill "broken"/)
  symlinkSync('/nowhere', at('.claude/commands/broken'))
  const all = await catalog()
  expect(all).toHaveLength(47)
  expect(all.filter(skill => skill.installed)).toMatchObject([
    { id: 'pdf', displayName: 'x', description: 'mine', source: 'local', localPath: ours('pdf') },
    { id: 'constructor' },
    { id: 'empty', displayName: 'empty', description: 'from cursor', source: 'local' },
  ])
  expect(all.every(skill => skill.agentIds === undefined)).toBe(true)
})

test.each([
  ['>-\n  Use when: a\n  "b" is c\n\n  d', 'Use when: a "b" is c d'],
  ['|\n  a\n  b', 'a b'],
  ['a\n  name: b', 'a name: b'],
  ['"a\n  b"', 'a b'],
  ['> 5', '> 5'],
])('the description %j has several lines', async (written, description) => {
  put('.agentskills/x/SKILL.md', about(written))
  expect(await find('x')).toMatchObject([{ displayName: 'x', description }])
})

describe('an assigned skill', () => {
  const linksTo = (path: string) => lstatSync(at(path), { throwIfNoEntry: false })?.isSymbolicLink() ?? false

  beforeEach(async () => {
    await create('hello')
    mkdirSync(at('.claude'))
    mkdirSync(at('.codex'))
  })

  test('is linked into the chosen agents that are on this machine, unless it belongs to projects', async () => {
    expect(await assign('hello', ['claude-code', 'gemini', 'unknown'])).toMatchObject({ success: true })
    expect(readFileSync(at('.claude/skills/hello/SKILL.md'), 'utf8')).toContain('name: "hello"')
    expect([linksTo('.codex/skills/hello'), existsSync(at('.gemini'))]).toEqual([false, false])
    expect(await find('hello')).toMatchObject([{ agentIds: ['claude-code', 'gemini', 'unknown'], projectIds: [] }])

    await assign('hello', ['codex'], ['p'])
    expect([linksTo('.claude/skills/hello'), linksTo('.codex/skills/hello')]).toEqual([false, false])
    expect(await find('hello')).toMatchObject([{ agentIds: ['codex'], projectIds: ['p'] }])
    run(db.deleteFrom('projects'))
    expect(await find('hello')).toMatchObject([{ agentIds: [], projectIds: [] }])
  })

  test('never takes the place of what people have put there, and says so', async () => {
    await assign('hello', ['codex'])
    rmSync(at('.codex/skills/hello'))
    put('.codex/skills/hello/own.md')
    expect(await find('hello')).toMatchObject([{ agentIds: [] }])
    mkdirSync(at('dev/.agentskills/hello'), { recursive: true })
    mkdirSync(at('.claude/skills'))
    symlinkSync(at('dev/.agentskills/hello'), at('.claude/skills/hello'))
    for (const [agentId, path] of [
      ['codex', '.codex/skills/hello'],
      ['claude-code', '.claude/skills/hello'],
    ] as const) {
      expectLogged(/Failed to save skill assignment/)
      expect(await assign('hello', [agentId])).toEqual({ success: false, error: expect.stringContaining(at(path)) })
    }
    await data(skills.uninstall({ skillId: 'hello' }))
    expect([linksTo('.claude/skills/hello'), existsSync(at('.codex/skills/hello/own.md'))]).toEqual([true, true])
    expect(existsSync(ours('hello'))).toBe(false)
  })

  test('is linked where Claude Code looks for skills, also if an earlier version has linked it elsewhere', async () => {
    put('.claude/commands/fix.md', 'Fix it')
    symlinkSync(ours('hello'), at('.claude/commands/hello'))
    await moveFormerLinks()
    expect([linksTo('.claude/skills/hello'), readdirSync(at('.claude/commands'))]).toEqual([true, ['fix.md']])
  })

  test('stays where it is if both folders are one', async () => {
    await assign('hello', ['claude-code'])
    symlinkSync('skills', at('.claude/commands'))
    await moveFormerLinks()
    expect(linksTo('.claude/skills/hello')).toBe(true)
  })

  test('goes with its links and its assignment when it is removed', async () => {
    await assign('hello', ['claude-code'])
    await data(skills.uninstall({ skillId: 'hello' }))
    expect(linksTo('.claude/skills/hello')).toBe(false)
    await create('hello')
    expect((await find('hello'))[0]).not.toHaveProperty('agentIds')
    expect(await skills.uninstall({ skillId: 'nobody-knows-it' })).toMatchObject({ success: true })
  })
})

test('what an agent has of its own is neither removed nor linked', async () => {
  put('.codex/skills/own/SKILL.md', about('own'))
  expect(await find('own')).toMatchObject([{ installed: true, isForeign: true }])
  expectLogged(/Failed to uninstall skill/, /Failed to save skill assignment/)
  const refused = { success: false, error: expect.stringContaining(at('.codex/skills/own')) }
  expect(await skills.uninstall({ skillId: 'own' })).toEqual(refused)
  expect(await assign('own', ['codex'])).toEqual(refused)
  expect(existsSync(at('.codex/skills/own/SKILL.md'))).toBe(true)
})

test.each(['', '.', '..', '../..', 'a/b', '.tolvan', '/etc', String.raw`..\x`])(
  'the id %j reaches no folder',
  async skillId => {
    expectLogged(/Failed to install skill/, /Failed to uninstall skill/, /Failed to save skill assignment/)
    await create('hello')
    put('own.txt')
    for (const answer of [skills.install({ skillId }), skills.uninstall({ skillId }), assign(skillId, ['codex'])]) {
      expect(await answer).toMatchObject({ success: false })
    }
    expect([existsSync(at('own.txt')), existsSync(ours('hello/SKILL.md'))]).toEqual([true, true])
  },
)

describe('the skills of repositories', () => {
  const openAi = { 'skills/.curated/pdf/SKILL.md': about('Read PDFs'), 'skills/.curated/pdf/agents/openai.yaml': 'x' }
  const refresh = async () => (await data(skills.refreshCatalog())).skills
  const install = (skillId: string) => data(skills.install({ skillId }))

  test('are described as their repository describes them', async () => {
    const yaml = [
      'interface:',
      '  display_name: "Fix CI"',
      "  short_description: It's quick\r",
      '  brand_color: "#111111"',
      '  icon_large: "./assets/a b.png"',
      '  default_prompt: "say "x""',
    ]
    github.put('openai/skills', {
      ...openAi,
      'skills/.curated/gh-fix-ci/agents/openai.yaml': yaml.join('\n'),
      'skills/.system/maker/SKILL.md': 'no frontmatter',
    })
    github.put('anthropics/skills', { 'skills/pdf/SKILL.md': about('other'), 'skills/docx/SKILL.md': about('Word') })
    const source = { source: 'openai', installed: false }
    const page = `${github.url}/openai/skills/tree/main/skills`
    expect(await refresh()).toEqual([
      {
        ...source,
        id: 'pdf',
        displayName: 'Pdf',
        description: 'Read PDFs',
        frontmatter: { name: 'pdf', description: 'Read PDFs' },
        brandColor: '#10a37f',
        sourceUrl: `${page}/.curated/pdf`,
      },
      {
        ...source,
        id: 'gh-fix-ci',
        displayName: 'Fix CI',
        description: "It's quick",
        frontmatter: { name: 'gh-fix-ci', description: "It's quick" },
        brandColor: '#111111',
        iconUrl: `${github.url}/openai/skills/HEAD/skills/.curated/gh-fix-ci/assets/a%20b.png`,
        sourceUrl: `${page}/.curated/gh-fix-ci`,
      },
      expect.objectContaining({ id: 'maker', displayName: 'Maker', description: 'maker' }),
      expect.objectContaining({ id: 'docx', source: 'anthropic', brandColor: '#d4a574' }),
    ])
    // Later reads ask nobody.
    const asked = github.requests.length
    expect(await catalog()).toHaveLength(4)
    expect(github.requests).toHaveLength(asked)
  })

  test('stay in the catalog while their repository does not answer', async () => {
    github.put('openai/skills', openAi)
    expectLogged(/Failed to fetch the skills of Anthropic/, /GitHub has had too many requests/, /using bundled/)
    expectLogged(/Failed to fetch the skills of OpenAI/)
    const after = await refresh()
    expect(after.map(skill => skill.source)).toEqual(['openai', ...Array(13).fill('anthropic')])
    github.limit(60)
    expect(await refresh()).toEqual(after)
    expect((await data(skills.refreshCatalog())).failures).toEqual({
      openai: expect.stringMatching(/^GitHub has had too many requests/),
      anthropic: expect.stringMatching(/^GitHub has had too many requests/),
    })
  })

  test('are installed with all their files', async () => {
    const picture = new Uint8Array([0, 200, 255, 13, 10])
    github.put('openai/skills', {
      ...openAi,
      'skills/.curated/pdf/scripts/run it.sh': 'exit',
      'skills/.curated/pdf/a.png': picture,
      'skills/.curated/pdf-more/SKILL.md': '',
      'skills/.curated/doc/SKILL.md': '',
    })
    const skill = await install('pdf')
    expect(skill).toMatchObject({ installed: true, localPath: ours('pdf'), skillMdContent: about('Read PDFs') })
    expect(readdirSync(ours('pdf'), { recursive: true, encoding: 'utf8' }).toSorted()).toEqual(
      ['SKILL.md', 'a.png', 'agents', 'agents/openai.yaml', 'scripts', 'scripts/run it.sh'].toSorted(),
    )
    expect(new Uint8Array(readFileSync(ours('pdf/a.png')))).toEqual(picture)
    await install('doc')
    // GitHub answers only some requests of this kind.
    expect(github.requests.filter(({ path }) => path.includes('/git/trees/'))).toHaveLength(1)
    expect(statSync(ours('pdf/scripts/run it.sh')).mode & 0o111).toBe(0o111)
    expectLogged(/Failed to install skill/)
    await expect(install('pdf')).rejects.toThrow('Skill "pdf" is already installed')
    expect(await find('pdf')).toMatchObject([{ displayName: 'PDF Skill', source: 'openai', installed: true }])

    // Somebody's own skill of that name is not described as the one from the repository.
    await data(skills.uninstall({ skillId: 'pdf' }))
    put('.agentskills/pdf/SKILL.md', about('mine'))
    expect(await find('pdf')).toMatchObject([{ displayName: 'x', description: 'mine', source: 'local' }])
  })

  test('are not installed by halves, nor in the place of a folder', async () => {
    github.put('openai/skills', { ...openAi, 'skills/.curated/pdf/more.md': 'x' })
    github.answer('/openai/skills/main/skills/.curated/pdf/more.md', () => 'cut')
    expectLogged(/Failed to install skill/)
    await expect(install('pdf')).rejects.toThrow(/connection/)
    github.limit(600)
    await expect(install('pdf')).rejects.toThrow(/too many requests/)
    expect(readdirSync(ours())).toEqual(['.tolvan'])
    expect(readdirSync(ours('.tolvan'))).toEqual([])
    put('.agentskills/pdf/notes.md', 'mine')
    await expect(install('pdf')).rejects.toThrow(`There is already a folder ${ours('pdf')}`)
    expect(readdirSync(ours('pdf'))).toEqual(['notes.md'])
    await expect(install('unknown')).rejects.toThrow('Skill "unknown" not found in catalog')
  })

  test('come from the history if the repository has removed them since', async () => {
    github.put('openai/skills', openAi)
    github.put('openai/skills', { 'skills/.curated/sora/SKILL.md': 'old' }, 'ea6b206c683087da5b503f5ac9d7202b326ac6bb')
    expect((await data(skills.getDetail({ skillId: 'sora' })))?.skillMdContent).toBe('old')
    expect((await install('sora')).skillMdContent).toBe('old')
    expectLogged(/Failed to install skill/)
    await expect(install('doc')).rejects.toThrow('openai/skills has no skill in the folder "skills/.curated/doc"')
    expect(await data(skills.getDetail({ skillId: 'nothing' }))).toBeNull()
  })
})

describe('a repository of the person', () => {
  const add = (url: string) => data(skills.addSource({ url }))

  test('is added by any of its addresses, once, and its skills can be installed', async () => {
    github.put('Foo/Bar_baz', {
      'skills/my-tool/SKILL.md': about('Tool'),
      'skills/docs/README.md': '',
      'skills/unread/SKILL.md': '',
      'src/skills/b/SKILL.md': '',
      'README.md': '',
    })
    github.answer('/Foo/Bar_baz/HEAD/skills/unread/SKILL.md', () => 'cut')
    const source = await add(`${github.url}/Foo/Bar_baz.git?x=1`)
    expect(source).toMatchObject({ id: 'foo-bar-baz', displayName: 'Bar Baz', basePath: 'skills', owner: 'Foo' })
    expectLogged(/Failed to add skill source/, /Failed to fetch the skills of OpenAI/, /Failed to remove skill source/)
    expectLogged(/Failed to fetch the skills of Anthropic/)
    await expect(add(`${github.url}/foo/bar_baz/tree/main`)).rejects.toThrow('"bar_baz" is already in the list')
    const offered = (await data(skills.refreshCatalog())).skills.filter(skill => skill.source === 'foo-bar-baz')
    // A folder without a SKILL.md is no skill.
    expect(offered).toMatchObject([
      { id: 'my-tool', displayName: 'My Tool', description: 'Tool' },
      { id: 'unread', description: 'unread' },
    ])
    await data(skills.install({ skillId: 'my-tool' }))
    expect(readFileSync(ours('my-tool/SKILL.md'), 'utf8')).toBe(about('Tool'))

    await data(skills.removeSource({ id: source.id }))
    expect((await data(skills.getSources())).map(({ id }) => id)).toEqual(['openai', 'anthropic'])
    await expect(data(skills.removeSource({ id: 'openai' }))).rejects.toThrow('Default sources cannot be removed')
  })

  test('stays in the catalog, or goes, whichever refresh ends last', async () => {
    github.put('openai/skills', { 'skills/.curated/pdf/SKILL.md': about('Read PDFs') })
    github.put('foo/top', { 'skills/tool/SKILL.md': about('Tool') })
    expectLogged(/Failed to fetch the skills of Anthropic/)
    /** Begins a refresh that ends when the returned function is called. */
    const beginRefresh = async () => {
      const answer = Promise.withResolvers<ServiceReply>()
      github.answer('/repos/anthropics/skills/contents/skills', () => answer.promise)
      const refresh = data(skills.refreshCatalog())
      await github.request(({ path }) => path.startsWith('/repos/anthropics'))
      github.answer('/repos/anthropics/skills/contents/skills', () => ({ status: 404 }))
      return async () => {
        answer.resolve({ status: 404 })
        return (await refresh).skills.filter(({ id }) => id === 'tool')
      }
    }
    const endFirst = await beginRefresh()
    const { id } = await add(`${github.url}/foo/top`)
    await data(skills.refreshCatalog())
    expect(await endFirst()).toHaveLength(1)
    expect(await find('tool')).toHaveLength(1)

    const endSecond = await beginRefresh()
    await data(skills.removeSource({ id }))
    await data(skills.refreshCatalog())
    expect(await endSecond()).toEqual([])
    expect(await find('tool')).toEqual([])
  })

  test('can have any default branch', async () => {
    github.put('foo/trunk', { 'tool/SKILL.md': about('Tool') }, 'trunk')
    await add(`${github.url}/foo/trunk`)
    expectLogged(/Failed to fetch the skills of OpenAI/, /Failed to fetch the skills of Anthropic/)
    const { skills: offered } = await data(skills.refreshCatalog())
    expect(offered.find(({ id }) => id === 'tool')).toMatchObject({ source: 'foo-trunk', description: 'Tool' })
    await data(skills.install({ skillId: 'tool' }))
    expect(readFileSync(ours('tool/SKILL.md'), 'utf8')).toBe(about('Tool'))
  })

  test('is refused for the reason that it really has', async () => {
    github.put('foo/top', { 'docs/a.md': '', 'tool/SKILL.md': '' })
    expect((await add(`see ${github.url}/foo/top`)).basePath).toBe('')
    expectLogged(/Failed to add skill source/)
    github.put('foo/none', { 'skills/a/b.md': '' })
    await expect(add(`${github.url}/foo/none`)).rejects.toThrow('No skills found in foo/none')
    await expect(add(`${github.url}/foo/secret`)).rejects.toThrow(
      'GitHub shows no repository foo/secret. It may be private',
    )
    await expect(add('https://example.test/foo/none')).rejects.toThrow(`Use the format: ${github.url}/owner/repo`)
    github.answer('/repos/foo/far/contents/skills', () => ({ status: 301, headers: { Location: 'ftp://x.test/' } }))
    await expect(add(`${github.url}/foo/far`)).rejects.toThrow('leads to ftp://x.test/, which is not opened')
    github.limit(60)
    await expect(add(`${github.url}/foo/none`)).rejects.toThrow(/GitHub has had too many requests/)
  })

  test.each([
    [5, undefined],
    [6, 'Too many redirects (>5) for '],
  ])('may have moved: %i redirects', async (redirects, error) => {
    github.put('foo/top', { 'skills/tool/SKILL.md': '' })
    const start = '/repos/foo/moved/contents/skills'
    for (let i = 0; i < redirects; i++) {
      const Location = i === redirects - 1 ? '/repos/foo/top/contents/skills' : `${start}${i + 1}`
      github.answer(`${start}${i || ''}`, () => ({ status: 302, headers: { Location } }))
    }
    github.put('foo/moved', { 'skills/tool/SKILL.md': '' })
    if (error) expectLogged(/Failed to add skill source/)
    const adding = add(`${github.url}/foo/moved`)
    await (error ? expect(adding).rejects.toThrow(error) : expect(adding).resolves.toHaveProperty('basePath', 'skills'))
  })
})
