import { readFileSync } from 'node:fs'
import { join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { writeAgent } from '../support/agent.ts'
import { processesOf } from '../support/processes.ts'
import { startPublicRepositories } from '../support/public-repositories.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'
import { addProject, createTask, showTask, STORES_PART } from '../support/window-stores.ts'

test('an agent finds the MCP servers and skills of its project, and git does not notice them', async () => {
  const github = await startPublicRepositories()
  onTestFinished(() => github.close())
  github.put('openai/skills', { 'skills/.curated/pdf/SKILL.md': 'Read it', 'skills/.curated/pdf/run.sh': 'exit' })
  const tolvan = await launchTolvan({ windowPart: STORES_PART, env: github.env })
  onTestFinished(() => tolvan.close())
  const { home } = tolvan
  const agent = join(home, 'claude')
  writeAgent(agent)
  await tolvan.invoke('providerSettings.updateItem', 'claude', { cli: agent })

  const projectId = await addProject(tolvan, join(home, 'app'), 'app')
  const docs = { name: 'docs', transport: 'http', url: 'https://docs.test/mcp', providers: [] }
  await tolvan.invoke('mcp.saveServer', { ...docs, projectIds: [projectId] })
  await tolvan.invoke('mcp.saveServer', { ...docs, name: 'everywhere', providers: ['claude'] })
  expect(await tolvan.invoke('skills.install', { skillId: 'pdf' })).toMatchObject({ success: true })
  await tolvan.invoke('skills.saveAssignment', { skillId: 'pdf', agentIds: [], projectIds: [projectId] })

  const folder = new TestRepository(await showTask(tolvan, await createTask(tolvan, projectId, 'work')))
  const read = (path: string) => readFileSync(join(folder.path, path), 'utf8')
  await waitFor('the agent', () => folder.git('status', '--porcelain').includes('agent.txt'))
  expect(JSON.parse(read('.mcp.json'))).toEqual({ mcpServers: { docs: { type: 'http', url: docs.url } } })
  expect(read('.claude/skills/pdf/run.sh')).toBe('exit')
  expect(folder.git('status', '--porcelain', '--untracked-files=all')).not.toMatch(/mcp|commands/)
  const settings = JSON.parse(readFileSync(join(home, '.claude.json'), 'utf8'))
  expect(Object.keys(settings.mcpServers)).toEqual(['everywhere'])

  // Many teams have a list of their own in git.
  const team = new TestRepository(join(home, 'app'))
  team.write({ '.mcp.json': '{"mcpServers":{}}' })
  // By now it is hidden in all worktrees.
  team.git('add', '--force', '.mcp.json')
  team.git('commit', '-qm', 'servers')
  await showTask(tolvan, await createTask(tolvan, projectId, 'team'))
  const file = join(tolvan.userData, 'mcp-servers', `${projectId}.json`)
  await waitFor('an agent with the file', () => processesOf(`${agent}.cjs`, `--mcp-config=${file}`).length > 0)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ mcpServers: { docs: { type: 'http', url: docs.url } } })
})
