import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import { accessibilityFaults } from '../support/accessibility.ts'
import { startGitHubServer, type GitHubServer } from '../support/github-server.ts'
import { startGitLab, type TrackerServer } from '../support/hosted-trackers.ts'
import { TestRepository } from '../support/repositories.ts'
import { startSshd, type Sshd } from '../support/sshd.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { PATIENCE_MS } from '../support/wait-for.ts'
import { addProject, createTask, STORES_PART } from '../support/window-stores.ts'

declare const appState: AppState

const folder = mkdtempSync(join(tmpdir(), 'tolvan-connections-'))
let github: GitHubServer
let gitlab: TrackerServer
let sshd: Sshd
let tolvan: Tolvan

beforeAll(async () => {
  ;[github, gitlab, sshd] = await Promise.all([startGitHubServer(), startGitLab(), startSshd()])
  tolvan = await launchTolvan({ windowPart: STORES_PART, env: github.env })
})
afterAll(async () => {
  await tolvan?.close()
  await Promise.all([github?.close(), gitlab?.close(), sshd?.close()])
  rmSync(folder, { recursive: true, maxRetries: 5 })
})

const button = (name: string) => tolvan.page.getByRole('button', { name, exact: true })

test('a person connects GitHub where a repository is made, and is told each time how it ended', async () => {
  const { page } = tolvan
  const token = github.addUser('eve')
  const nextCode = async () => (await tolvan.nextEvent('github:auth:device-code')).userCode as string

  await button('Create New Project').click()
  await button('Connect GitHub').click()
  github.answerSignIn(await nextCode(), {
    error: 'access_denied',
    error_description: 'The authorization request was denied.',
  })
  await page.getByText('The authorization request was denied.').waitFor()
  await button('Try again').click()
  github.answerSignIn(await nextCode(), { error: 'expired_token' })
  await page.getByText('The code has expired.').waitFor()
  // The error in the dialog is not repeated in a toast.
  expect(await page.locator('[data-slot=toast]').count()).toBe(0)

  await button('Try again').click()
  await page.getByText(await nextCode()).waitFor()
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await page.keyboard.press('Escape')
  await page.getByText('Device flow was canceled').waitFor()

  await button('Connect GitHub').click()
  github.answerSignIn(await nextCode(), { access_token: token })
  await page.getByText("You're connected to GitHub").waitFor()
  // The dialog from which the person went to connect is open again.
  await page.getByLabel('Repository Name').waitFor()
  await page.keyboard.press('Escape')
})

test('a person connects a tracker from a new task, and links the issue that the typed text finds', async () => {
  const { page } = tolvan
  const projectId = await addProject(tolvan, join(folder, 'app'), 'app')
  const repository = new TestRepository(join(folder, 'app'))
  repository.git('remote', 'add', 'origin', `${gitlab.instanceUrl}/acme/tools/app.git`)
  const task = await createTask(tolvan, projectId, 'fix')
  await page.evaluate(place => appState.navigation.navigate('task', place), task)

  await page.keyboard.press('Control+n')
  await page.getByRole('textbox', { name: 'Prompt' }).and(page.locator(':focus')).waitFor()
  await button('From Issue').press('Enter')
  await button('Configure integrations').click()
  await button('Disconnect GitHub').click()
  await button('Connect GitHub').waitFor()
  await button('Connect GitLab').click()
  await page.getByLabel('Instance URL').fill(gitlab.instanceUrl)
  await page.getByLabel('Personal access token').fill('wrong')
  await page.keyboard.press('Enter')
  await page.getByText('GitLab authentication failed.').waitFor()
  await page.getByLabel('Personal access token').fill(` ${gitlab.token} `)
  await page.keyboard.press('Control+Enter')
  await button('Disconnect GitLab').waitFor()
  // The dialog with the token fades out.
  await page.getByLabel('Instance URL').waitFor({ state: 'detached' })
  // The focus is neither on the button that would disconnect it again, nor on the issues that have appeared below.
  await page.locator('li:focus', { hasText: 'GitLab' }).waitFor()
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await page.keyboard.press('Escape')
  await page.locator('input:focus[placeholder="Search gitlab…"]').waitFor()
  await page.keyboard.press('Escape')

  await button('app / fix').click()
  await page.getByRole('combobox', { name: 'Link an issue' }).click()
  await page.getByText('Issue 2').waitFor()
  expect(await accessibilityFaults(page, '[data-slot=combobox-content]')).toEqual([])
  // Enter is pressed before the search has begun.
  await page.keyboard.type('It breaks')
  await page.keyboard.press('Enter')
  await page.getByRole('combobox', { name: 'Linked issue: #1 Issue 1' }).waitFor()
  expect(await tolvan.invoke('tasks.getTasks', projectId)).toMatchObject([{ linkedIssue: { identifier: '#1' } }])
})

test('a person describes an SSH host, finds a repository there and works on it', async () => {
  const { page } = tolvan
  const { keyboard } = page
  const repository = TestRepository.create(join(sshd.home, 'work/kettle'))
  repository.commit('first', { 'a.txt': 'a' })
  const addProjectDialog = page.getByRole('dialog', { name: 'Add Project' })
  const directory = addProjectDialog.getByRole('combobox', { name: 'Directory' })

  await button('Add Project').press('Enter')
  await button('SSH host').press('Enter')
  await addProjectDialog.getByText('Select or add a connection').click()
  await page.getByText('Add Connection').click()
  await page.getByLabel('Connection Name').fill('Box')
  await page.getByLabel('Host', { exact: true }).fill(sshd.host)
  await page.getByLabel('Port').fill(String(sshd.port))
  await page.getByLabel('Username').fill(sshd.username)
  await page.getByRole('radio', { name: 'SSH Key' }).click()
  await page.getByLabel('Private Key Path').fill(sshd.keyFile)
  await button('Test Connection').press('Enter')
  await page.getByText(/^Connected/).waitFor()
  await page.locator('button:enabled', { hasText: 'Save' }).waitFor()
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await keyboard.press('Control+Enter')

  await directory.fill(join(sshd.home, 'work'))
  await directory.press('Enter')
  await page.getByRole('option', { name: 'kettle' }).click()
  await page.getByRole('option', { name: '.git' }).waitFor()
  // Escape closes the list and not the dialog.
  await keyboard.press('Escape')
  await page.getByRole('option').first().waitFor({ state: 'hidden' })
  expect(await directory.inputValue()).toBe(repository.path)
  await addProjectDialog.locator('button:enabled', { hasText: 'Create' }).waitFor()
  await keyboard.press('Control+Enter')

  await page.getByText('No tasks yet').waitFor()
  await page.getByRole('main').getByRole('button', { name: 'Create Task' }).press('Enter')
  await page.getByRole('textbox', { name: 'Task name' }).fill('Boil Water')
  const createTaskDialog = page.getByRole('dialog', { name: 'Create Task' })
  await createTaskDialog.locator('button:enabled', { hasText: /^Create/ }).waitFor()
  await keyboard.press('Control+Enter')
  await expect
    .poll(() => repository.git('worktree', 'list'), { timeout: PATIENCE_MS })
    .toMatch(/\[tolvan\/boil-water-[a-z0-9]{5}\]/)
})
