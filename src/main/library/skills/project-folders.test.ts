import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

import { beforeEach, describe, expect, test } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { enterOwnHome } from '../../../../tests/support/own-home.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { create, makeProject, open, remove, storeTask, tracesOf } from '../../../../tests/support/tasks.ts'
import { agentSupport } from '../../agents/sessions/index.ts'
import { db, run } from '../../core/db/index.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { mcpController as mcp, writeProjectMcp } from '../mcp/index.ts'
import { skillsController as skills, writeProjectSkills } from './index.ts'

let root: string
beforeEach(() => {
  const home = enterOwnHome()
  root = home.root
  return home.leave
})

const entry = { command: 'npx', env: { KEY: 'secret' } }
const saveServer = (name: string, projectIds: string[]) =>
  mcp.saveServer({ name, transport: 'stdio', ...entry, providers: [], projectIds })
async function assignSkill(skillId: string, projectIds: string[]) {
  await skills.create({ name: skillId, description: 'd', content: '' })
  expect(await skills.saveAssignment({ skillId, agentIds: [], projectIds })).toMatchObject({ success: true })
}

test('the tasks of a project have its servers and skills, which are no work of theirs', async () => {
  Object.assign(agentSupport, { writeProjectMcp, writeProjectSkills })
  const project = makeProject(root, 'app')
  await saveServer('docs', [project.id])
  await saveServer('other', ['another'])
  await assignSkill('hello', [project.id])
  const provider = await open(project)
  const tasks = [storeTask(project.id, 'one'), storeTask(project.id, 'two')]
  for (const task of tasks) {
    await create(provider, task)
    const folder = new TestRepository(join(root, 'home/tolvan/worktrees/app', task.id))
    const text = readFileSync(join(folder.path, '.mcp.json'), 'utf8')
    expect(JSON.parse(text)).toEqual({ mcpServers: { docs: entry } })
    expect(readFileSync(join(folder.path, '.claude/skills/hello/SKILL.md'), 'utf8')).toContain('"hello"')
    expect(folder.git('status', '--porcelain', '--untracked-files=all')).toBe('')
    await remove(task, 'archived')
  }
  expect(tracesOf(root, project).filter(trace => trace.startsWith('folder'))).toEqual([])
  expect(existsSync(join(root, 'home/.agentskills/hello/SKILL.md'))).toBe(true)
})

describe('in a folder', () => {
  let repository: TestRepository
  let folder: { projectId: string; taskPath: string; ctx: LocalExecutionContext }
  beforeEach(() => {
    repository = TestRepository.create(join(root, 'repository'))
    run(db.insertInto('projects').values({ id: 'p', name: 'p', path: repository.path }))
    folder = { projectId: 'p', taskPath: repository.path, ctx: new LocalExecutionContext() }
  })
  const at = (path: string) => join(repository.path, path)
  const status = () => repository.git('status', '--porcelain', '--untracked-files=all')

  test('nothing is written without servers and skills', async () => {
    await writeProjectMcp(folder)
    await writeProjectSkills(folder)
    expect([existsSync(at('.mcp.json')), existsSync(at('.claude'))]).toEqual([false, false])
  })

  test('servers come and go with their project, and those of others stay', async () => {
    const mine = { mcpServers: { mine: { command: 'a' }, docs: { command: 'b' } }, more: 1 }
    repository.commit('ignore', { '.gitignore': '.mcp.json\n' })
    repository.write({ '.mcp.json': JSON.stringify(mine) })
    const read = () => JSON.parse(readFileSync(at('.mcp.json'), 'utf8'))
    await saveServer('docs', ['p'])
    await saveServer('tools', ['p'])
    await writeProjectMcp(folder)
    expect(read()).toEqual({ ...mine, mcpServers: { ...mine.mcpServers, tools: entry } })
    await saveServer('tools', ['q'])
    await writeProjectMcp(folder)
    expect(read()).toEqual(mine)

    repository.git('clean', '-fdxq')
    // Several agents of a task can start at the same time.
    await Promise.all(Array.from({ length: 4 }, () => writeProjectMcp(folder)))
    expect(read()).toEqual({ mcpServers: { docs: entry } })
    await saveServer('docs', ['q'])
    await writeProjectMcp(folder)
    expect(existsSync(at('.mcp.json'))).toBe(false)
  })

  test('servers are never written where the next commit would take their keys along', async () => {
    const read = () => JSON.parse(readFileSync(at('.mcp.json'), 'utf8'))
    const mine = { mcpServers: { mine: { command: 'a' } } }
    await saveServer('docs', ['p'])
    await writeProjectMcp(folder)
    expect(read()).toEqual({ mcpServers: { docs: entry } })
    // Both a branch and a person can make git show the file again.
    repository.write({ '.gitignore': '!.mcp.json\n' })
    expect(status()).toContain('?? .mcp.json')
    expectLogged(/the next commit could contain it/)
    await writeProjectMcp(folder)
    expect(existsSync(at('.mcp.json'))).toBe(false)

    repository.write({ '.mcp.json': JSON.stringify(mine) })
    expectLogged(/the next commit could contain it/)
    await writeProjectMcp(folder)
    expect(read()).toEqual(mine)
    expect(status()).toContain('?? .mcp.json')
  })

  describe("a new list of the person's own", () => {
    const mine = JSON.stringify({ mcpServers: { mine: { command: 'a' } } })
    const read = (path: string) => readFileSync(join(path, '.mcp.json'), 'utf8')
    let task: typeof folder
    beforeEach(async () => {
      repository.commit('first')
      task = { ...folder, taskPath: join(root, 'task') }
      repository.git('worktree', 'add', '-q', task.taskPath)
      await saveServer('docs', ['p'])
    })

    test('is seen by git and gets no servers, and until it is committed new tasks have none', async () => {
      repository.write({ '.mcp.json': mine })
      for (const place of [task, folder]) {
        expectLogged(/the next commit could contain it/)
        await writeProjectMcp(place)
      }
      expect([read(repository.path), status()]).toEqual([mine, '?? .mcp.json'])
      expect(existsSync(join(task.taskPath, '.mcp.json'))).toBe(false)
    })

    test('gets no servers if those of tasks are hidden already, and loses those that it had', async () => {
      await writeProjectMcp(task)
      await writeProjectMcp(folder)
      const both = { mcpServers: { ...JSON.parse(mine).mcpServers, docs: entry } }
      repository.write({ '.mcp.json': JSON.stringify(both) })
      expectLogged(/the next commit could contain it/)
      await writeProjectMcp(folder)
      expect(JSON.parse(read(repository.path))).toEqual(JSON.parse(mine))

      await writeProjectMcp(task)
      expect(JSON.parse(read(task.taskPath))).toEqual({ mcpServers: { docs: entry } })
      expect(new TestRepository(task.taskPath).git('status', '--porcelain')).toBe('')
    })
  })

  test("a stranger's folder gets no servers, and loses those that it had", async () => {
    await saveServer('docs', ['p'])
    await writeProjectMcp(folder)
    await writeProjectMcp({ ...folder, isHeldBack: () => true })
    expect(existsSync(at('.mcp.json'))).toBe(false)
  })

  test('Claude Code may use the servers that were written, and no others of these names', async () => {
    const settings = '.claude/settings.local.json'
    const allowed = () => JSON.parse(readFileSync(at(settings), 'utf8')).enabledMcpjsonServers
    await saveServer('docs', ['p'])
    await writeProjectMcp(folder)
    expect(allowed()).toEqual(['docs'])
    expect(status()).toBe('')
    repository.write({ [settings]: '{"model":"x","enabledMcpjsonServers":["mine","docs"]}' })
    await saveServer('tools', ['p'])
    await writeProjectMcp(folder)
    expect(allowed()).toEqual(['mine', 'docs', 'tools'])

    // A branch with its own list of servers.
    repository.git('add', '--force', '.mcp.json')
    expectLogged(/because git tracks that file/)
    await writeProjectMcp(folder)
    expect(readFileSync(at(settings), 'utf8')).toBe('{"model":"x","enabledMcpjsonServers":["mine"]}')
    // What the person allows from now on is theirs.
    repository.write({ [settings]: '{"enabledMcpjsonServers":["docs"]}' })
    expectLogged(/because git tracks that file/)
    await writeProjectMcp(folder)
    expect(allowed()).toEqual(['docs'])
  })

  test('a list of servers is not changed if git tracks it, if it is a link, or if it cannot be read', async () => {
    await saveServer('docs', ['p'])
    writeFileSync(join(root, 'outside.json'), '{}')
    symlinkSync('../outside.json', at('.mcp.json'))
    await expect(writeProjectMcp(folder)).rejects.toThrow('is not a file of this folder')
    expect(readFileSync(join(root, 'outside.json'), 'utf8')).toBe('{}')

    repository.git('clean', '-fdxq')
    repository.write({ '.mcp.json': '{broken' })
    await expect(writeProjectMcp(folder)).rejects.toThrow('not valid JSON')
    repository.commit('list', { '.mcp.json': '{}' })
    expectLogged(/because git tracks that file/)
    await writeProjectMcp(folder)
    expect(status()).toBe('')
  })

  test('servers that must not be written into a folder are in a file that only the person may read', async () => {
    const ownFolder = join(root, 'own')
    await saveServer('docs', ['p'])
    expect(await writeProjectMcp(folder, ownFolder)).toBeUndefined()
    expect(existsSync(ownFolder)).toBe(false)
    repository.git('add', '--force', '.mcp.json')
    expect(await writeProjectMcp({ ...folder, isHeldBack: () => true }, ownFolder)).toBeUndefined()
    expect(existsSync(ownFolder)).toBe(false)

    expectLogged(/because git tracks that file/)
    const file = (await writeProjectMcp(folder, ownFolder))!
    const listed = () => JSON.parse(readFileSync(file, 'utf8')).mcpServers
    expect([listed(), statSync(file).mode & 0o777]).toEqual([{ docs: entry }, 0o600])
    await mcp.removeServer({ name: 'docs', transport: 'stdio', providers: [], projectIds: ['p'] })
    expect(await writeProjectMcp(folder, ownFolder)).toBeUndefined()
    expect(listed()).toEqual({})
  })

  test('links to skills come and go with their project, and those of others stay', async () => {
    for (const name of ['hello', 'own', 'tracked']) await assignSkill(name, ['p'])
    const home = realpathSync(join(root, 'home'))
    mkdirSync(at('.claude/skills'), { recursive: true })
    mkdirSync(join(root, 'dev/.agentskills/x'), { recursive: true })
    symlinkSync(join(root, 'dev/.agentskills/x'), at('.claude/skills/x'))
    symlinkSync(join(home, '.agentskills/tracked'), at('.claude/skills/tracked'))
    repository.commit('links', {})
    repository.write({ '.claude/skills/own/notes.md': '' })
    expectLogged(/"own" is not linked.*something else has its name/)
    await Promise.all([writeProjectSkills(folder), writeProjectSkills(folder)])
    expect(lstatSync(at('.claude/skills/hello')).isSymbolicLink()).toBe(true)
    expect(status()).toBe('?? .claude/skills/own/notes.md')

    for (const skillId of ['hello', 'tracked', 'own']) await skills.uninstall({ skillId })
    await writeProjectSkills(folder)
    expect(lstatSync(at('.claude/skills/hello'), { throwIfNoEntry: false })).toBeUndefined()
    expect(status()).toBe('?? .claude/skills/own/notes.md')
  })

  test('links move to where agents look for skills, which can be another folder of the repository', async () => {
    await assignSkill('hello', ['p'])
    mkdirSync(at('.agents/skills/own'), { recursive: true })
    mkdirSync(at('.claude/commands'), { recursive: true })
    symlinkSync('../.agents/skills', at('.claude/skills'))
    repository.commit('links', { '.agents/skills/own/SKILL.md': '', '.claude/commands/fix.md': 'Fix it' })
    symlinkSync(join(root, 'home/.agentskills/hello'), at('.claude/commands/hello'))
    await writeProjectSkills(folder)
    expect(readdirSync(at('.claude/commands'))).toEqual(['fix.md'])
    expect(readFileSync(at('.agents/skills/hello/SKILL.md'), 'utf8')).toContain('"hello"')
    expect(status()).toBe('')
  })

  test('skills are not linked where git would show the links', async () => {
    await assignSkill('hello', ['p'])
    await writeProjectSkills(folder)
    repository.write({ '.gitignore': '!.claude/skills/**\n' })
    expect(status()).toContain('.claude/skills/hello')
    await assignSkill('other', ['p'])
    expectLogged(/"other" is not linked.*the next commit could contain the link/)
    await writeProjectSkills(folder)
    expect(status()).toBe('?? .gitignore')
  })

  test("skills are not linked into a folder elsewhere, nor into git's own", async () => {
    await assignSkill('hello', ['p'])
    mkdirSync(at('.claude'))
    symlinkSync('../.git/refs', at('.claude/skills'))
    await expect(writeProjectSkills(folder)).rejects.toThrow('is a link to another folder')
    rmSync(at('.claude'), { recursive: true })
    mkdirSync(join(root, 'elsewhere/skills'), { recursive: true })
    symlinkSync(join(root, 'elsewhere'), at('.claude'))
    await expect(writeProjectSkills(folder)).rejects.toThrow('is a link to another folder')
    expect(existsSync(join(root, 'elsewhere/skills/hello'))).toBe(false)
  })
})
