import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'

import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import { accessibilityFaults } from '../support/accessibility.ts'
import { writeAgent } from '../support/agent.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { PATIENCE_MS, waitFor } from '../support/wait-for.ts'
import { addProject, createTask, showTask, STORES_PART } from '../support/window-stores.ts'

declare const appState: AppState

const folder = mkdtempSync(join(tmpdir(), 'tolvan-settings-'))
const pictures = join(import.meta.dirname, '../output')

let tolvan: Tolvan
let page: Page
beforeAll(async () => {
  mkdirSync(pictures, { recursive: true })
  writeAgent(join(folder, 'claude'))
  tolvan = await launchTolvan({
    home: join(folder, 'home'),
    windowPart: STORES_PART,
    env: { PATH: [folder, process.env.PATH].join(delimiter) },
  })
  ;({ page } = tolvan)
})
afterAll(async () => {
  await tolvan?.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const settings = () => page.getByRole('navigation', { name: 'Settings' })
const openTab = async (name: string) => {
  await settings().getByRole('button', { name, exact: true }).click()
  await page.getByRole('heading', { name, level: 1 }).waitFor()
}
/** Waits for a value for as long as a busy machine may need. */
const soon = <T>(read: () => T) => expect.poll(read, { timeout: PATIENCE_MS })

beforeEach(async () => {
  await page.keyboard.press('Control+,')
  await settings().waitFor()
})

/** Takes a picture of the whole tab in the large window and of its start in the smallest one. */
async function photograph(name: string, theme: string): Promise<void> {
  for (const [size, width, height] of [
    ['small', 700, 500],
    ['large', 1400, 900],
  ] as const) {
    await page.setViewportSize({ width, height })
    await page.evaluate(() => Promise.allSettled(document.getAnimations().map(each => each.finished)))
    await page.screenshot({ path: join(pictures, `settings-${name}-${theme}-${size}.png`) })
  }
}

test('every tab can be read in both themes and sizes', async () => {
  const tabs = await settings().getByRole('button').allTextContents()
  for (const theme of ['light', 'dark']) {
    await openTab('Interface')
    await button(`Set theme to Tolvan ${theme === 'light' ? 'Light' : 'Dark'}`).click()
    await page.locator(`html.vo${theme}`).waitFor()
    for (const tab of tabs) {
      await openTab(tab)
      await photograph(tab.toLowerCase().replaceAll(' ', '-'), theme)
      expect(await accessibilityFaults(page), tab).toEqual([])
    }
  }
})

test('the lists and dialogs of the settings can be read, and used by keyboard alone', async () => {
  await openTab('Interface')
  await page.getByRole('combobox', { name: 'Terminal font' }).focus()
  await page.keyboard.press('Enter')
  await page.getByRole('option', { name: 'Fira Code' }).waitFor()
  await photograph('font', 'dark')
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.type('fira')
  await soon(() => page.getByRole('option').count()).toBe(1)
  await page.keyboard.press('Escape')

  await openTab('Agents')
  await button('Claude Code execution settings').focus()
  await page.keyboard.press('Enter')
  await page.getByLabel('CLI Command').and(page.locator(':focus')).waitFor()
  await photograph('execution', 'dark')
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await button('Add variable').press('Enter')
  await page.keyboard.type('EDITOR')
  await page.getByLabel('Additional parameters').fill('--model opus')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const { value } = await tolvan.invoke('providerSettings.getItemWithMeta', 'claude')
  expect(value).toMatchObject({ cli: 'claude', extraArgs: '--model opus', env: { EDITOR: '' } })

  await page.keyboard.press('Enter')
  await page.getByText('Custom configuration is applied').waitFor()
  await button('Reset to Defaults').click()
  await page.keyboard.press('Control+Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect((await tolvan.invoke('providerSettings.getItemWithMeta', 'claude')).overrides).toEqual({})
})

test('a changed shortcut and font reach a running terminal', async () => {
  const task = await createTask(tolvan, await addProject(tolvan, join(folder, 'app'), 'app'), 'fix')
  const drawer = page.getByRole('region', { name: 'Terminal drawer' })
  const showTerminal = async () => {
    await showTask(tolvan, task)
    await drawer.locator('.xterm-helper-textarea').focus()
  }
  await page.evaluate(to => appState.navigation.navigate('task', to), task)
  await page.keyboard.press('Control+Shift+T')
  await showTerminal()
  const sizes = join(folder, 'sizes')
  const columns = () => Number(readFileSync(sizes, 'utf8').trim().split(/\s/).at(-1))
  await page.keyboard.type(`while sleep 0.1; do stty size > ${sizes}.new; mv ${sizes}.new ${sizes}; done\n`)
  await waitFor('the size of the terminal', () => existsSync(sizes))
  const before = columns()

  const palette = page.getByRole('dialog').getByLabel('Search')
  const expectPalette = async (keys: string) => {
    await page.keyboard.press(keys)
    await palette.waitFor()
    await page.keyboard.press('Escape')
    await palette.waitFor({ state: 'detached' })
  }
  await page.keyboard.press('Control+,')
  await openTab('Interface')
  await button('Command Palette: Ctrl+K').click()
  await page.keyboard.press('Control+Shift+N')
  await page.getByText('Conflicts with "New Project". Choose a different shortcut.').waitFor()
  for (const [keys, owner] of [
    ['n', 'typing'],
    ['Control+V', '"Paste"'],
  ] as const) {
    await button('Command Palette: Ctrl+K').click()
    await page.keyboard.press(keys)
    await page.getByText(`Conflicts with ${owner}. Choose a different shortcut.`).waitFor()
  }
  await button('Command Palette: Ctrl+K').click()
  await page.keyboard.press('Control+Shift+7')
  await page.getByText('Command Palette is now Ctrl+Shift+7').waitFor()
  await expectPalette('Control+Shift+7')

  await page.getByRole('combobox', { name: 'Terminal font' }).click()
  // The window brings this font along, and its letters are wider.
  await page.getByRole('combobox', { name: 'Search font options' }).fill('Inter Variable')
  await page.keyboard.press('Enter')
  await soon(() => page.getByRole('combobox', { name: 'Terminal font' }).textContent()).toBe('Custom: Inter Variable')
  await showTerminal()
  await waitFor('the new size of the terminal', () => columns() < before)
  await expectPalette('Control+Shift+7')

  await page.keyboard.press('Control+,')
  const row = page.locator('[data-slot=setting-row]', { hasText: 'Command Palette' })
  await row.hover()
  await row.getByRole('button', { name: 'Reset to default' }).click()
  await page.getByText('Command Palette reset to default.').waitFor()
  await expectPalette('Control+K')

  const item = page.getByRole('menuitem', { name: 'Settings…' })
  await button('Settings: Ctrl+,').click()
  // Elsewhere, this opens the palette.
  await page.keyboard.press('Control+Shift+K')
  await page.getByText('Settings is now Ctrl+Shift+K').waitFor()
  await button('Settings: Ctrl+Shift+K').click()
  await page.keyboard.press('Alt+F8')
  await page.getByText('Settings is now Alt+F8').waitFor()
  await button('Application menu').click()
  expect(await item.textContent()).toBe('Settings…Alt+F8')
  await page.keyboard.press('Escape')
  await tolvan.invoke('appSettings.update', 'keyboard', { settings: null })
  await button('Settings: no shortcut').waitFor()
  await showTerminal()
  await page.keyboard.press('Control+,')
  await button('Application menu').click()
  expect([await item.textContent(), await settings().count()]).toEqual(['Settings…', 0])
  await item.click()
  await settings().waitFor()
  await tolvan.invoke('appSettings.resetField', 'keyboard', 'settings')
})

test('every one of many quick changes survives a reload, and can be put back', async () => {
  await openTab('General')
  const sound = page.getByRole('switch', { name: 'Sound', exact: true })
  const banners = page.getByRole('switch', { name: 'OS notifications' })
  for (let round = 0; round < 5; round++) for (const each of [sound, banners]) await each.click()
  await page.reload()
  await soon(() => sound.isChecked()).toBe(false)
  expect(await banners.isChecked()).toBe(false)
  const { overrides } = await tolvan.invoke('appSettings.getWithMeta', 'notifications')
  expect(overrides).toEqual({ sound: false, osNotifications: false })

  // Somebody else changes the setting while another tab is shown.
  await openTab('Repository')
  await tolvan.invoke('appSettings.resetField', 'notifications', 'sound')
  await openTab('General')
  await soon(() => sound.isChecked()).toBe(true)
  await button('Reset to default').click()
  await soon(() => banners.isChecked()).toBe(true)
  await soon(() => button('Reset to default').count()).toBe(0)
})
