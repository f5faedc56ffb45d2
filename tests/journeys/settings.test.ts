import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { PATIENCE_MS } from '../support/wait-for.ts'
import { STORES_PART } from '../support/window-stores.ts'

const pictures = join(import.meta.dirname, '../output')

let tolvan: Tolvan
let page: Page
beforeAll(async () => {
  mkdirSync(pictures, { recursive: true })
  tolvan = await launchTolvan({ windowPart: STORES_PART })
  ;({ page } = tolvan)
})
afterAll(() => tolvan?.close())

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
