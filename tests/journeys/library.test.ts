import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'

import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { writeAgent } from '../support/agent.ts'
import { startPublicRepositories } from '../support/public-repositories.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { PATIENCE_MS } from '../support/wait-for.ts'
import { addProject, createTask, showTask, STORES_PART } from '../support/window-stores.ts'

const pictures = join(import.meta.dirname, '../output')
const home = mkdtempSync(join(tmpdir(), 'tolvan-library-'))
let github: Awaited<ReturnType<typeof startPublicRepositories>>
let tolvan: Tolvan

beforeAll(async () => {
  mkdirSync(pictures, { recursive: true })
  github = await startPublicRepositories()
  github.put('acme/skills', {
    'skills/write-notes/SKILL.md':
      '---\nname: write-notes\ndescription: Notes for a release\n---\n# Steps\n\nRead the log.',
    'skills/other/SKILL.md': 'Something else',
    'skills/docs/README.md': 'No skill',
  })
  mkdirSync(join(home, '.codex'), { recursive: true })
  writeAgent(join(home, 'bin/claude'))
  const PATH = [join(home, 'bin'), process.env.PATH].join(delimiter)
  tolvan = await launchTolvan({ home, windowPart: STORES_PART, env: { ...github.env, PATH } })
})
afterAll(async () => {
  await tolvan?.close()
  await github?.close()
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
})

const main = () => tolvan.page.getByRole('main')
const dialog = () => tolvan.page.locator('[data-slot=dialog-content]')
const press = (key: string) => tolvan.page.keyboard.press(key)
const type = (text: string) => tolvan.page.keyboard.type(text)
const openTab = async (name: string) => {
  await tolvan.page.getByRole('button', { name: 'Library', exact: true }).click()
  await main().getByRole('navigation', { name: 'Library' }).getByRole('button', { name }).click()
}
const check = async (picture: string) => {
  expect(await accessibilityFaults(tolvan.page)).toEqual([])
  await tolvan.page.screenshot({ path: join(pictures, `library-${picture}.png`) })
}
const focus = (element: Locator) => element.focus()

test('a skill from a repository is found, read, installed and given to an agent by keyboard', async () => {
  await openTab('Skills')
  await focus(main().getByRole('tab', { name: 'Installed' }))
  await press('ArrowRight')
  await press('Enter')
  await focus(main().getByRole('button', { name: 'New Repository' }))
  await press('Enter')
  await dialog().waitFor()
  await type(`${github.url}/acme/skills`)
  await press('Enter')
  await dialog().getByText('2 skills imported').waitFor()
  await press('Control+Enter')
  await dialog().waitFor({ state: 'detached' })

  await press('Control+F')
  await type('release')
  await focus(main().getByRole('button', { name: 'Write Notes', exact: true }))
  await check('skills')
  await press('Enter')
  await dialog().getByText('Read the log.').waitFor()
  await press('Control+Enter')
  await dialog().getByRole('button', { name: 'Codex' }).waitFor()
  // The skill has left the list behind the dialog.
  await tolvan.page.getByText('No skills match your search.').waitFor()
  expect(await dialog().evaluate(element => element.contains(document.activeElement))).toBe(true)
  await focus(dialog().getByRole('button', { name: 'Codex' }))
  await press('Space')
  await check('skill')
  await press('Control+Enter')
  await dialog().waitFor({ state: 'detached' })
  expect(readFileSync(join(home, '.codex/skills/write-notes/SKILL.md'), 'utf8')).toContain('Read the log.')
})

test('an MCP server is added with a key, and then removed', async () => {
  const readServers = () => JSON.parse(readFileSync(join(home, '.claude.json'), 'utf8')).mcpServers
  await openTab('MCP')
  await check('mcp')
  await main().getByRole('button', { name: 'Exa', exact: true }).press('Enter')
  await dialog().waitFor()
  // The key that only the person knows has the focus.
  await type('secret')
  await dialog().getByRole('button', { name: 'Claude Code' }).press('Space')
  await check('mcp-server')
  await press('Control+Enter')
  const card = main().getByRole('button', { name: 'exa', exact: true })
  await card.waitFor()
  expect(readServers().exa).toMatchObject({ command: 'npx', env: { EXA_API_KEY: 'secret' } })

  await card.press('Enter')
  await dialog().getByRole('button', { name: 'Remove', exact: true }).click()
  await dialog().getByText('from all agents').waitFor()
  await check('mcp-removal')
  await press('Control+Enter')
  await card.waitFor({ state: 'detached' })
  expect(readServers()).not.toHaveProperty('exa')
})

test('prompts that are reordered by mouse and by keyboard are offered by tasks in that order', async () => {
  const { page } = tolvan
  const prompts = ['Explain', 'Review', 'Simplify'].map(title => ({ id: title, title, prompt: `${title} it` }))
  await tolvan.invoke('promptLibrary.get')
  await tolvan.invoke('promptLibrary.update', prompts)
  await openTab('Prompts')
  const titles = () => main().getByRole('list', { name: 'Prompts' }).locator('[data-row-name]').allTextContents()
  const become = (order: string[]) => expect.poll(titles, { timeout: PATIENCE_MS }).toEqual(order)
  await become(['Explain', 'Review', 'Simplify'])
  await check('prompts')
  await main().getByRole('button', { name: 'New Prompt' }).click()
  await dialog().waitFor()
  await check('new-prompt')
  await press('Escape')
  await dialog().waitFor({ state: 'detached' })
  await main().getByRole('button', { name: 'Review', exact: true }).hover()
  await main().getByRole('button', { name: 'Delete Review' }).click()
  await dialog().waitFor()
  await check('delete-prompt')
  await press('Escape')
  await dialog().waitFor({ state: 'detached' })

  const grip = (title: string) => main().getByRole('button', { name: `Drag to reorder ${title}` })
  const [from, to] = [(await grip('Simplify').boundingBox())!, (await grip('Explain').boundingBox())!]
  await page.mouse.move(from.x + 5, from.y + 5)
  await page.mouse.down()
  await page.mouse.move(to.x + 5, to.y + 5, { steps: 5 })
  await page.locator('[data-row]').nth(0).getByText('Simplify it').waitFor()
  await page.mouse.up()
  await become(['Simplify', 'Explain', 'Review'])
  await focus(grip('Review'))
  await press('ArrowUp')
  await become(['Simplify', 'Review', 'Explain'])
  // The grip keeps the focus, so the prompt can be moved on.
  await press('ArrowUp')
  await become(['Review', 'Simplify', 'Explain'])

  const projectId = await addProject(tolvan, join(home, 'app'), 'app')
  await showTask(tolvan, await createTask(tolvan, projectId, 'work'))
  const offered = main().getByRole('button', { name: /^(Explain|Review|Simplify)$/ })
  await expect
    .poll(() => offered.allTextContents(), { timeout: PATIENCE_MS })
    .toEqual(['Review', 'Simplify', 'Explain'])
})

test('what is typed in a dialog survives F5, unless it was saved or cancelled or can be a key', async () => {
  const { page } = tolvan
  const openAfterReload = async (tab: string, label: string) => {
    await page.reload()
    await openTab(tab)
    await main().getByRole('button', { name: label, exact: true }).click()
    await dialog().waitFor()
  }
  const textOf = (label: string) => dialog().getByLabel(label, { exact: true }).inputValue()
  const stored = async () => JSON.stringify(await tolvan.invoke('viewState.get', 'typed:dialogs'))
  for (const end of ['Save', 'Cancel']) {
    await openAfterReload('Prompts', 'New Prompt')
    expect([await textOf('Title'), await textOf('Prompt')]).toEqual(['', ''])
    await type('Summary')
    await press('Tab')
    await type('Write a summary')
    await openAfterReload('Prompts', 'New Prompt')
    expect([await textOf('Title'), await textOf('Prompt')]).toEqual(['Summary', 'Write a summary'])
    await dialog().getByRole('button', { name: end }).click()
  }

  await openAfterReload('MCP', 'Custom MCP')
  await type('notes')
  await dialog().getByLabel('URL').fill('https://notes.example/?key=secret')
  await dialog().getByRole('button', { name: 'Claude Code' }).click()
  await openAfterReload('MCP', 'Custom MCP')
  expect([await textOf('Server Name'), await textOf('URL')]).toEqual(['notes', ''])
  expect(await dialog().getByRole('button', { name: 'Claude Code' }).getAttribute('aria-pressed')).toBe('true')
  expect(await stored()).toContain('notes')
  expect(await stored()).not.toMatch(/secret|Summary/)
  await dialog().getByRole('button', { name: 'Cancel' }).click()
})
