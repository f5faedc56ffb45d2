import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'

import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/**
 * Returns what an automated check finds wrong in a part of the page, such as texts without enough contrast or fields
 * without a name.
 */
export async function accessibilityFaults(page: Page, part = 'html'): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(AXE)
  const { violations } = await page.evaluate<AxeResults, string>(async selector => {
    // What is still fading in has no contrast yet, and what was just added begins to fade in with the next frame. Some
    // animations never end, such as the one of a spinner.
    await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    const ending = document.getAnimations().filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity)
    await Promise.allSettled(ending.map(({ finished }) => finished))
    const { axe } = globalThis as unknown as { axe: typeof import('axe-core') }
    // A separator between two regions of the page belongs to neither. An open menu or tooltip does not belong to the
    // region of its button.
    const tooltip = '[data-base-ui-portal]:has([data-slot=tooltip-content])'
    const outside = ['[role=separator]', '[role=menu]', '[role=menu] *', tooltip, `${tooltip} *`].join()
    axe.configure({ rules: [{ id: 'region', selector: `body :not(${outside})` }] })
    return axe.run(selector)
  }, part)
  return violations.map(({ help, nodes }) => `${help}: ${nodes.map(node => node.html).join('\n')}`)
}
