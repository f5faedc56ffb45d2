import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { launchTolvan } from '../support/tolvan.ts'

const pictures = join(import.meta.dirname, '../output')
mkdirSync(pictures, { recursive: true })

test('a new person gets to the workspace by keyboard alone, and not past the sign-in', async () => {
  const tolvan = await launchTolvan({ signedOut: true, link: 'tolvan://settings/account' })
  onTestFinished(() => tolvan.close())
  let { page } = tolvan
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  const faults: string[] = []
  /** Waits for a step, and looks at it in both themes and in the smallest window. */
  const reach = async (heading: string) => {
    await page.getByRole('heading', { name: heading }).waitFor()
    for (const theme of ['vodark', 'volight'] as const) {
      await page.evaluate(name => (document.documentElement.className = name), theme)
      for (const [size, width, height] of [
        ['small', 700, 500],
        ['large', 1400, 900],
      ] as const) {
        await page.setViewportSize({ width, height })
        await page.evaluate(() => Promise.allSettled(document.getAnimations().map(each => each.finished)))
        await page.screenshot({ path: join(pictures, `first-start-${heading.split(' ', 1)[0]}-${theme}-${size}.png`) })
      }
      faults.push(...(await accessibilityFaults(page)))
    }
  }

  await reach('Crie sua conta no Tolvan')
  await press('Escape', 'Control+,', 'Control+k', 'Control+w')
  await page.mouse.click(20, 20)
  expect(await page.getByRole('heading').allTextContents()).toEqual(['Crie sua conta no Tolvan'])
  await press('Tab', 'Enter')

  await reach('Bem-vindo ao Tolvan.')
  await press('Control+,', 'Tab', 'Enter')

  await reach('Antes de iniciarmos')
  await press('Tab')
  await page.keyboard.type('ada@example.com')
  for (const question of [/construindo/, /hoje/, /primeiro/]) {
    await press('Tab', 'Enter')
    await page.getByRole('option').first().waitFor()
    await press('ArrowDown', 'Enter')
    await page.locator('[role=combobox]:focus', { hasNotText: 'Selecione' }).and(page.getByLabel(question)).waitFor()
  }
  await press('Tab', 'Enter')

  await reach('How will you use Tolvan?')
  await press('Tab', 'Tab', 'Tab', 'Enter')

  await reach('Connect your tools')
  // The dialogs of the services open here too.
  await page.getByRole('button', { name: 'Connect Linear' }).press('Enter')
  await page.getByRole('dialog', { name: 'Connect Linear' }).waitFor()
  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Skip for now' }).press('Enter')

  await reach('Welcome.')
  expect(faults).toEqual([])
  await press('Enter')
  // Now the link is followed with which the program was started.
  await page.getByText('Connected as @Ada').waitFor()

  await tolvan.restart()
  page = tolvan.page
  await page.getByText('Connected as @Ada').waitFor()
})
