import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'

import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** What an automated check finds wrong in a part of the page, such as texts that are too pale or fields without a name. */
export async function accessibilityFaults(page: Page, part = 'html'): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(AXE)
  const { violations } = await page.evaluate<AxeResults, string>(selector => {
    const { axe } = globalThis as unknown as { axe: typeof import('axe-core') }
    // The line between two regions of the page belongs to neither, and an open menu to what it was opened on.
    axe.configure({ rules: [{ id: 'region', selector: 'body :not([role=separator], [role=menu], [role=menu] *)' }] })
    return axe.run(selector)
  }, part)
  return violations.map(({ help, nodes }) => `${help}: ${nodes.map(node => node.html).join('\n')}`)
}
