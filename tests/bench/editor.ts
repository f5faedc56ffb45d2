import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import type { Page } from 'playwright-core'

import type { ProvisionedTask } from '../../src/renderer/stores/tasks/index.ts'
import { median, type BenchRow } from '../support/bench.ts'
import { openOwnPage } from '../support/own-page.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan } from '../support/tolvan.ts'
import { addProject, createTask, showTask, STORES_PART } from '../support/window-stores.ts'

declare const task: ProvisionedTask
declare const showFile: (name: string) => Promise<void>
declare const showDiff: (before: string, after: string) => Promise<void>

/** The first rounds load the editor and its workers. */
const WARM_UP_ROUNDS = 2

interface Sample {
  name: string
  /** Absent for a file without a diff. */
  before?: string
  text: string
}

export const rows: BenchRow[] = [
  {
    name: 'a file of 200 KB until its text is on screen, against a bare page with the same editor',
    limit: 1.5,
    unit: 'times',
    // Many rounds, since this takes only a few frames, and a single frame makes a difference.
    run: () => compareWithPlainEditor(31, name => ({ name, text: makeProgram(name, 'value', 200 * 1024) })),
  },
  {
    name: 'a diff with 5,000 changed lines until they are marked, against a bare page with the same editor',
    limit: 1.15,
    unit: 'times',
    run: () =>
      compareWithPlainEditor(5, name => {
        const before = makeProgram(name, 'old', 150 * 1024)
        const lines = before.split('\n')
        const text = lines.map((line, i) => (i < 5000 ? line.replace('old', 'new') : line)).join('\n')
        return { name, before, text }
      }),
  },
]

/** The first line contains the name, by which the text is recognised on the screen. */
function makeProgram(name: string, word: string, bytes: number): string {
  let text = `# ${name}\n`
  for (let line = 0; text.length < bytes; line++) text += `${word}_${line} = call(${line})\n`
  return text.slice(0, bytes)
}

async function compareWithPlainEditor(rounds: number, makeSample: (name: string) => Sample): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-bench-'))
  const program = await launchTolvan({ windowPart: STORES_PART, env: { SHELL: '/bin/sh' } })
  const plain = await openOwnPage(join(import.meta.dirname, '../support/plain-editor'))
  try {
    const { page } = program
    const projectId = await addProject(program, join(folder, 'app'), 'app')
    const place = await createTask(program, projectId, 'files', { initialConversation: undefined })
    const path = await showTask(program, place)
    await page.evaluate(() => {
      task.taskView.setSidebarTab('files')
      task.taskView.setSidebarCollapsed(false)
    })
    const samples = Array.from({ length: WARM_UP_ROUNDS + rounds }, (_, i) => makeSample(`sample_${i}.py`))
    const write = (textOf: (sample: Sample) => string | undefined) =>
      samples.forEach(sample => writeFileSync(join(path, sample.name), textOf(sample) ?? ''))
    write(({ before }) => before)
    new TestRepository(path).commit('before')
    write(({ text }) => text)
    await page.waitForFunction(count => task.workspace.git.fileChanges.length === count, samples.length)

    for (const { name, before = '', text } of samples) {
      writeFileSync(join(plain.folder, name), text)
      writeFileSync(join(plain.folder, `old-${name}`), before)
    }
    const plainPage = await plain.browser.newPage()
    await plainPage.goto(plain.url)
    await plainPage.waitForFunction(() => 'showFile' in globalThis)
    const times: { ours: number[]; theirs: number[] } = { ours: [], theirs: [] }
    for (const sample of samples) {
      times.ours.push(await timeInWindow(page, sample))
      if (times.ours.length === 1) {
        const { width, height } = (await page.locator('.monaco-editor, .monaco-diff-editor').first().boundingBox())!
        await plainPage.setViewportSize({ width: Math.round(width), height: Math.round(height) })
      }
      times.theirs.push(await timeInPlainPage(plainPage, sample))
    }
    return median(times.ours.slice(WARM_UP_ROUNDS)) / median(times.theirs.slice(WARM_UP_ROUNDS))
  } finally {
    await plain.close()
    await program.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function timeInWindow(page: Page, { name, before }: Sample): Promise<number> {
  const shown = whenShown(page, name, before !== undefined)
  await page.evaluate(
    ([path, isDiff]) => {
      // The focus stays in the list from which a person opens the file.
      document.querySelector<HTMLElement>('aside [role=treeitem]')?.focus()
      Object.assign(globalThis, { openedAt: performance.now() })
      const { tabManager } = task.taskView
      const originalRef = { kind: 'commit', sha: 'HEAD' } as const
      if (isDiff) tabManager.openDiffPreview({ path, type: 'disk', group: 'disk', originalRef })
      else tabManager.openFilePreview(path)
    },
    [name, before !== undefined] as const,
  )
  return shown
}

async function timeInPlainPage(page: Page, { name, before }: Sample): Promise<number> {
  const shown = whenShown(page, name, before !== undefined)
  await page.evaluate(
    ([file, isDiff]) => {
      Object.assign(globalThis, { openedAt: performance.now() })
      void (isDiff ? showDiff(`old-${file}`, file) : showFile(file))
    },
    [name, before !== undefined] as const,
  )
  return shown
}

/** The time from opening a file to the frame that shows its text, in a diff with its changes marked. */
function whenShown(page: Page, name: string, isDiff: boolean): Promise<number> {
  return page.evaluate(
    ([wanted, mark]) =>
      new Promise<number>(resolve => {
        const look = () => {
          const isThere = [...document.querySelectorAll('.view-line')].some(line => line.textContent.includes(wanted))
          if (!isThere || !document.querySelector(mark)) requestAnimationFrame(look)
          else resolve(performance.now() - (globalThis as unknown as { openedAt: number }).openedAt)
        }
        requestAnimationFrame(look)
      }),
    [name, isDiff ? '.modified :is(.line-insert, .line-delete)' : 'body'] as const,
  )
}
