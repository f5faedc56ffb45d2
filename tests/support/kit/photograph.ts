// Takes pictures of the kit in both themes, for changes of the look: `node tests/support/kit/photograph.ts`.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

import { openOwnPage } from '../own-page.ts'

const folder = join(import.meta.dirname, '../../output/kit')
mkdirSync(folder, { recursive: true })

const kit = await openOwnPage(import.meta.dirname)
for (const theme of ['volight', 'vodark']) {
  for (const [size, width, height] of [
    ['large', 1400, 900],
    ['small', 700, 500],
  ] as const) {
    const page = await kit.browser.newPage({ viewport: { width, height } })
    await page.goto(`${kit.url}#${theme}`)
    await page.getByRole('heading', { name: 'Buttons' }).waitFor()
    await page.waitForTimeout(500)
    const shoot = (name: string) => page.screenshot({ path: join(folder, `${theme}-${size}-${name}.png`) })
    await shoot('page')
    const press = (name: string, role: 'button' | 'combobox' = 'button') =>
      page.getByRole(role, { name, exact: true }).click()
    const close = async () => {
      // The first key closes the sub-menu, the second one the menu.
      for (let layer = 0; layer < 2; layer++) {
        await page.keyboard.press('Escape')
        await page.waitForTimeout(150)
      }
    }
    const step = async (name: string, open: () => Promise<unknown>) => {
      await open()
      await page.waitForTimeout(500)
      await shoot(name)
      await close()
    }
    await step('menu', async () => {
      await press('Sort and filter')
      await page.keyboard.press('ArrowDown')
      await page.getByRole('menuitem', { name: 'Group by' }).hover()
    })
    await step('context-menu', () => page.getByText('Press the right button').click({ button: 'right' }))
    await step('popover', () => press('Task details'))
    await step('create-dialog', () => press('Create task'))
    await step('delete-dialog', () => press('Delete task'))
    await step('task-menu', () => page.getByText('offline-drafts', { exact: true }).first().click({ button: 'right' }))
    await step('pull-request', () => page.getByRole('button', { name: '#238' }).last().hover())
    await step('question', () => press('Delete file'))
    await step('conflict', () => press('Save file'))
    await press('Keep Mine')
    await step('select', () => press('Terminal font', 'combobox'))
    await step('combobox', () => press('Branch', 'combobox'))
    await step('agents', () => press('Agent', 'combobox'))
    await step('split', () => page.getByRole('button', { name: 'More actions' }).first().click())
    await step('tooltip', () => page.getByRole('button', { name: 'Settings' }).hover())
    await step('toasts', async () => {
      await press('Copy')
      await press('Fail')
    })
    await page.close()
  }
}
await kit.close()
console.log(folder)
