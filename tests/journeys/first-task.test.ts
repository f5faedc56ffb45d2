import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { writeAgent } from '../support/agent.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan } from '../support/tolvan.ts'

const pictures = join(import.meta.dirname, '../output')

test('a new user adds a folder and puts an agent to work there, by keyboard alone', async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-first-task-')))
  const home = join(folder, 'home')
  mkdirSync(home)
  mkdirSync(pictures, { recursive: true })
  const repository = TestRepository.create(join(home, 'kettle-api'))
  repository.commit('first', { 'server/a.txt': 'a' })
  const tolvan = await launchTolvan({ home, env: { PATH: `${join(folder, 'bin')}:${process.env.PATH}` } })
  onTestFinished(async () => {
    await tolvan.close()
    rmSync(folder, { recursive: true, maxRetries: 5 })
  })
  const { page } = tolvan
  const { keyboard } = page

  await page.getByRole('button', { name: 'Open project' }).press('Enter')
  const addProject = page.getByRole('dialog', { name: 'Add Project' })
  await addProject.waitFor()
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await keyboard.press('Enter')
  await page.getByRole('button', { name: 'kettle-api' }).press('Enter')
  await page.getByRole('button', { name: 'server' }).press('Enter')
  await page.getByRole('button', { name: 'Choose', exact: true }).press('Enter')
  await addProject.getByRole('button', { name: `Directory: ${repository.path}/server` }).waitFor()
  await addProject.getByText(`part of the repository ${repository.path}, which is added as a whole`).waitFor()
  expect(await addProject.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('kettle-api')
  await addProject.locator('button:enabled', { hasText: 'Create' }).waitFor()
  await keyboard.press('Control+Enter')
  await addProject.waitFor({ state: 'hidden' })

  const createTask = page.getByRole('dialog', { name: 'Create Task' })
  await keyboard.press('Control+n')
  await createTask.getByRole('combobox', { name: 'From Branch: main' }).waitFor()
  await createTask.getByRole('textbox', { name: 'Task name' }).fill('Fix Login Page')
  await createTask.getByRole('button', { name: 'Install Claude Code' }).waitFor()
  await page.screenshot({ path: join(pictures, 'no-agent.png') })
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])

  // An agent that was installed elsewhere is found when the person comes back to the window.
  writeAgent(join(folder, 'bin/claude'))
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await createTask.getByRole('button', { name: 'Install Claude Code' }).waitFor({ state: 'detached' })
  await createTask.getByRole('textbox', { name: 'Prompt' }).fill('Mend it')
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await createTask.locator('button:enabled', { hasText: /^Create/ }).waitFor()
  await keyboard.press('Control+Enter')

  // The agent's terminal gets the focus as soon as it is shown.
  await page.getByText('Do you allow me to go on?').waitFor()
  await keyboard.type('yes')
  await keyboard.press('Enter')
  await page.getByText('Done.').waitFor()
  expect(repository.git('worktree', 'list')).toMatch(/\[tolvan\/fix-login-page-[a-z0-9]{5}\]/)
})
