import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { taskForAgent } from '../support/agent.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { PATIENCE_MS, waitFor } from '../support/wait-for.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-sidebar-'))
let tolvan: Tolvan

beforeAll(async () => {
  tolvan = await launchTolvan()
  for (const name of ['anchor', 'bridge', 'canal']) {
    const repository = TestRepository.create(join(folder, name))
    repository.commit('first', { 'a.txt': 'a' })
    const { id } = await tolvan.invoke('projects.createLocalProject', { name, path: repository.path })
    if (name !== 'anchor') continue
    for (const task of ['paint', 'repair'])
      await tolvan.invoke('tasks.createTask', taskForAgent(id, task, { initialConversation: undefined }))
  }
  await tolvan.restart()
})
afterAll(async () => {
  await tolvan?.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

const sidebar = () => tolvan.page.getByRole('navigation', { name: 'Sidebar' })
const row = (name: string) =>
  sidebar().getByRole('list', { name: 'Projects' }).getByRole('button', { name, exact: true })
const main = () => tolvan.page.getByRole('main')
const names = () =>
  sidebar().getByRole('list', { name: 'Projects' }).locator('[data-row] [data-row-name]').allTextContents()
const become = (expected: string[]) => expect.poll(names, { timeout: PATIENCE_MS }).toEqual(expected)

async function chooseFromMenu(item: string): Promise<void> {
  const { page } = tolvan
  const focused = (role: string) => page.locator(`[role=${role}]:focus`)
  await page.keyboard.press('ContextMenu')
  await focused('menu').waitFor()
  expect(await accessibilityFaults(page, '[role=menu]')).toEqual([])
  await page.keyboard.press(item.charAt(0))
  await focused('menuitem').filter({ hasText: item }).press('Enter')
}

test('a project that is dragged between two others stays there after a restart', async () => {
  await row('repair').waitFor()
  const before = (await names()).filter(name => !['paint', 'repair'].includes(name))
  const [first, , last] = before as [string, string, string]
  await sidebar().getByRole('button', { name: 'Collapse all projects' }).click()
  await become(before)
  const { mouse } = tolvan.page
  const from = (await row(last).boundingBox())!
  const to = (await row(before[1]!).boundingBox())!
  await mouse.move(from.x + 5, from.y + 5)
  await mouse.down()
  await mouse.move(to.x + 5, to.y + 5, { steps: 5 })
  const after = [first, last, before[1]!]
  await become(after)
  await mouse.up()
  // The drag does not count as a click, so the home screen stays.
  await tolvan.page.getByText('Agentic Development Environment').waitFor()

  // Until the rows are in their new places, another one can be under the pointer.
  await tolvan.page.evaluate(() => Promise.allSettled(document.getAnimations().map(each => each.finished)))

  // On a busy machine, the button may be released before the movement was drawn.
  await tolvan.page.evaluate(() => (globalThis.requestAnimationFrame = () => 0))
  await mouse.down()
  await mouse.move(from.x + 5, from.y + 5, { steps: 5 })
  await mouse.up()
  await become(before)
  await tolvan.restart()
  await become(before)
})

test('the list does not scroll past its last row when another one is dragged below it', async () => {
  const [first, ...others] = (await names()) as [string, ...string[]]
  const list = sidebar().getByRole('list', { name: 'Projects' }).locator('..')
  const { x, y, height } = (await list.boundingBox())!
  const { mouse, keyboard } = tolvan.page
  await row(first).hover()
  await mouse.down()
  await mouse.move(x + 20, y + height - 5, { steps: 5 })
  await become([...others, first])
  expect(await list.evaluate(element => element.scrollHeight - element.clientHeight)).toBe(0)
  await keyboard.press('Escape')
  await mouse.up()
  await become([first, ...others])
})

test('tasks are opened, pinned and deleted by keyboard, and a warning shows what would be lost', async () => {
  const { keyboard } = tolvan.page
  await row('anchor').focus()
  await keyboard.press('ArrowRight')
  await row('repair').waitFor()
  await keyboard.press('ArrowDown')
  await sidebar()
    .locator('[data-row-name]:focus', { hasText: /paint|repair/ })
    .waitFor()
  await row('paint').focus()
  await chooseFromMenu('Pin task')
  await sidebar().getByRole('heading', { name: 'Pinned' }).waitFor()

  // The project may still be opening.
  const folderOfTask = await waitFor('the folder', () => tolvan.invoke('tasks.getTaskPath', 'paint'))
  writeFileSync(join(folderOfTask, 'draft.txt'), 'not saved')
  await row('paint').press('Enter')
  await row('paint').and(tolvan.page.locator('[aria-current=page]')).waitFor()
  await row('paint').focus()
  await chooseFromMenu('Delete')
  await tolvan.page.getByRole('dialog').getByText('changes in draft.txt').waitFor()
  await keyboard.press('Control+Enter')
  await become((await names()).filter(name => name !== 'paint'))
  // The focus moves to the next task.
  await sidebar().locator('[data-row-name]:focus').waitFor()
  // The deleted task's screen is closed.
  await main().getByRole('heading', { name: 'Tasks' }).waitFor()
  expect(await accessibilityFaults(tolvan.page)).toEqual([])
})
