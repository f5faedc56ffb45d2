import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import { accessibilityFaults } from '../support/accessibility.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'
import { addProject, createTask, showTask, STORES_PART, type TaskPlace } from '../support/window-stores.ts'

declare const appState: AppState

const folder = mkdtempSync(join(tmpdir(), 'tolvan-task-panels-'))
const pictures = join(import.meta.dirname, '../output')
let tolvan: Tolvan
let task: TaskPlace
/** How often the page was requested. */
let visits = 0
/** The keys that the page has got, each with the number of reports that the page could read. */
const keys: string[] = []
const server = createServer(({ url }, response) => {
  if (url === '/') visits++
  if (url?.startsWith('/key?')) keys.push(url.slice(5))
  response.setHeader('Content-Type', 'text/html').end(
    `<title>Clock</title><h1>It ticks</h1><input autofocus><script>
        let n = 0
        setInterval(() => (document.title = "Tick " + ++n), 100)
        const heard = []
        console.debug = text => heard.push(text)
        addEventListener("keydown", event => fetch("/key?" + event.key + heard.length))
        for (const prefix of ["", "tolvan:"]) console.log(prefix + JSON.stringify({ key: "j", ctrlKey: true }))
        dispatchEvent(new KeyboardEvent("keydown", { key: "j", ctrlKey: true }))
      </script>`,
  )
})

beforeAll(async () => {
  mkdirSync(pictures, { recursive: true })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  tolvan = await launchTolvan({ home: join(folder, 'home'), windowPart: STORES_PART })
  const projectId = await addProject(tolvan, join(folder, 'app'), 'app')
  task = await createTask(tolvan, projectId, 'fix')
  await tolvan.page.evaluate(place => appState.navigation.navigate('task', place), task)
})
afterAll(async () => {
  await tolvan?.close()
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

test("a person's own shells are in a drawer below the agents", async () => {
  const { page } = tolvan
  await page.keyboard.press('Control+Shift+T')
  const drawer = page.getByRole('region', { name: 'Terminal drawer' })
  // Nobody waits for a terminal to load.
  await drawer.locator('[data-slot=terminal-place]:focus-within').waitFor()
  await page.keyboard.type('echo $((6 * 7))!\n')
  await drawer.locator('.xterm-rows').getByText('42!').waitFor()
  await page.keyboard.press('Control+Shift+T')
  await drawer.getByRole('button', { name: 'Terminal 2' }).waitFor()
  await drawer.getByRole('button', { name: 'Terminal 2' }).dblclick()
  await page.getByLabel('Terminal name').fill('Logs')
  await page.keyboard.press('Enter')
  await drawer.getByRole('button', { name: 'Logs' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.screenshot({ path: join(pictures, 'terminal-drawer.png') })
  await drawer.getByRole('button', { name: 'Logs' }).hover()
  await drawer.getByRole('button', { name: 'Close terminal' }).last().click()
  await drawer.getByRole('button', { name: 'Logs' }).waitFor({ state: 'detached' })
  // Whoever closes another terminal goes on typing.
  await page.keyboard.press('Control+Shift+T')
  await drawer.getByRole('button', { name: 'Terminal 2' }).waitFor()
  await drawer.locator('.xterm-helper-textarea:focus').waitFor()
  await drawer.getByRole('button', { name: 'Terminal 1' }).hover()
  await drawer.getByRole('button', { name: 'Close terminal' }).first().click()
  await page.keyboard.type('echo $((6 * 8))!\n')
  await drawer.locator('.xterm-rows').getByText('48!').waitFor()
  // So does somebody whose window becomes small meanwhile.
  await page.setViewportSize({ width: 1400, height: 600 })
  await page.keyboard.type('echo $((6 * 9))!\n')
  await drawer.locator('.xterm-rows').getByText('54!').waitFor()
  await page.setViewportSize({ width: 1400, height: 900 })
})

/** The terminal in the drawer, and the lines that it shows. */
function readTerminal() {
  const terminal = tolvan.page.getByRole('region', { name: 'Terminal drawer' }).locator('.xterm')
  return { terminal, rows: () => terminal.locator('.xterm-rows > div').allInnerTexts() }
}

test('a selection that was cleared stays away when the terminal gets another width', async () => {
  const { page } = tolvan
  const { terminal, rows } = readTerminal()
  const selected = terminal.locator('.xterm-selection > div')
  const word = await terminal.getByText('54!').last().boundingBox()
  await page.mouse.dblclick(word!.x + 4, word!.y + 8)
  await selected.first().waitFor()
  const line = 'long'.repeat(15)
  await page.keyboard.type(`echo ${line}\n`)
  await waitFor('the line', async () => (await rows()).includes(line))
  expect(await selected.count()).toBe(0)
  await page.setViewportSize({ width: 700, height: 900 })
  await waitFor('the line to be wrapped', async () => !(await rows()).includes(line))
  await waitFor('no selection', async () => (await selected.count()) === 0)
  await page.setViewportSize({ width: 1400, height: 900 })
})

test('whoever has scrolled up sees the same lines when the terminal gets another width', async () => {
  const { page } = tolvan
  const { terminal, rows } = readTerminal()
  await page.keyboard.type(
    `for i in $(seq 300); do echo "line $i is just so long that a small window wraps it"; done\n`,
  )
  await terminal.getByText('line 300').waitFor()
  await terminal.hover()
  await waitFor('earlier lines', async () => {
    await page.mouse.wheel(0, -100)
    return /^line 2[0-8]\d is/.test((await rows())[0]!)
  })
  // The last movements may not have been drawn yet.
  let first: string | undefined
  await waitFor('the lines to stand still', async () => {
    const before = first
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))))
    first = /^line \d+ is/.exec((await rows())[0]!)?.[0]
    return first !== undefined && first === before
  })
  for (const [width, isWrapped] of [
    [700, true],
    [1400, false],
  ] as const) {
    await page.setViewportSize({ width, height: 900 })
    await waitFor('the same lines', async () => {
      const [top, next] = await rows()
      return top!.startsWith(first!) && next!.startsWith('line') !== isWrapped
    })
  }
})

test.runIf(process.platform === 'linux')(
  'a selection that has scrolled the terminal is pasted as a whole',
  async () => {
    const { mouse } = tolvan.page
    const { terminal, rows } = readTerminal()
    const { x, y, height } = (await terminal.boundingBox())!
    await mouse.move(x + 100, y + height - 30)
    await mouse.down()
    await mouse.move(x + 100, y - 60, { steps: 3 })
    await waitFor('earlier lines', async () => /^line 1?\d\d is/.test((await rows())[0]!))
    await mouse.up()
    // The middle button pastes what is selected in this field.
    const pasted = () => terminal.locator('textarea').inputValue()
    await waitFor('all selected lines', async () => (await pasted()).startsWith(`${(await rows())[0]}\n`))
  },
)

test('the title bar shows the state of the task’s branch', async () => {
  const { page } = tolvan
  await page
    .getByRole('button', { name: /app.*fix/ })
    .first()
    .click()
  await page.getByText('Created from').waitFor()
  await page
    .getByRole('button', { name: /^Open in/ })
    .first()
    .waitFor()
  await page.screenshot({ path: join(pictures, 'task-popover.png') })
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Escape')
})

test('a page keeps running while another panel or another task is shown', async () => {
  const { page } = tolvan
  const { port } = server.address() as AddressInfo
  await page.evaluate(({ projectId, taskId }) => {
    const tasks = appState.projects.projects.get(projectId)!.mountedProject!.taskManager.tasks
    tasks.get(taskId)!.provisionedTask!.taskView.setSidebarTab('browser')
    tasks.get(taskId)!.provisionedTask!.taskView.setSidebarCollapsed(false)
  }, task)
  await page.getByText('Enter URL…').click()
  await page.keyboard.type(`localhost:${port}`)
  await page.keyboard.press('Enter')
  const title = async () =>
    Number(/Tick (\d+)/.exec((await page.getByRole('button', { name: /^Tick/ }).textContent()) ?? '')?.[1])
  await page.getByRole('button', { name: /^Tick/ }).waitFor()
  const view = await page.locator('[data-slot=browser-page]').boundingBox()
  expect(view!.width).toBeGreaterThan(200)
  const before = await title()
  await page.screenshot({ path: join(pictures, 'browser-panel.png') })
  await page.evaluate(() => appState.navigation.navigate('home'))
  await page.evaluate(place => appState.navigation.navigate('task', place), task)
  await page.getByRole('button', { name: /^Tick/ }).waitFor()
  await waitFor('the page to go on', async () => (await title()) > before)
  expect(visits).toBe(1)
})

test('keys that an embedded page leaves unused work as elsewhere, but the page cannot press them', async () => {
  const { page } = tolvan
  const isDrawerOpen = async () => (await page.locator('#task-terminal-drawer').boundingBox())!.height > 0
  const wasOpen = await isDrawerOpen()
  await page.locator('[data-slot=browser-page]').click()
  // It is another process, which takes the keyboard when it has time.
  await page.waitForFunction(() => document.activeElement?.matches('[data-slot=browser-page]'))
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await page.keyboard.press('Escape')
  // The embedded page sends its report at the same time as the window opens the palette.
  await waitFor('the report of the key', () => keys.includes('k0'))
  expect(await isDrawerOpen()).toBe(wasOpen)
})

test('the sidebar and the drawer have one size in all tasks', async () => {
  const { page } = tolvan
  const sizes = async () => {
    const sidebar = await page.locator('#task-sidebar').boundingBox()
    const drawer = await page.locator('#task-terminal-drawer').boundingBox()
    return [Math.round(sidebar!.width), Math.round(drawer!.height)]
  }
  const before = await sizes()
  await page.getByRole('separator', { name: 'Resize the right sidebar' }).focus()
  await page.keyboard.press('ArrowLeft')
  await page.getByRole('separator', { name: 'Resize the terminal drawer' }).focus()
  await page.keyboard.press('ArrowUp')
  const [width, height] = await sizes()
  expect([width! > before[0]!, height! > before[1]!]).toEqual([true, true])

  const other = await createTask(tolvan, task.projectId, 'other')
  await page.evaluate(place => {
    appState.navigation.navigate('task', place)
    const tasks = appState.projects.projects.get(place.projectId)!.mountedProject!.taskManager.tasks
    tasks.get(place.taskId)!.provisionedTask!.taskView.setSidebarCollapsed(false)
    tasks.get(place.taskId)!.provisionedTask!.taskView.setTerminalDrawerOpen(true)
  }, other)
  await waitFor('the same sizes', async () => (await sizes()).join() === `${width},${height}`)
  // What only a small window has closed opens again, even if it grows while another task is shown.
  const isOpen = async () => (await sizes())[0]! > 0
  await page.setViewportSize({ width: 900, height: 800 })
  await waitFor('the sidebar to close', async () => !(await isOpen()))
  await page.evaluate(place => appState.navigation.navigate('task', place), task)
  await page.setViewportSize({ width: 1400, height: 900 })
  await page.evaluate(place => appState.navigation.navigate('task', place), other)
  await waitFor('the sidebar to open', isOpen)
})

test('the details of a task fit into a low window', async () => {
  const { page } = tolvan
  await page.getByRole('button', { name: /^app.*other/ }).click()
  const details = page.getByRole('dialog', { name: 'Task details' })
  await details.getByText('Created from').waitFor()
  await page.setViewportSize({ width: 1400, height: 350 })
  const findBottom = () => details.evaluate(element => element.getBoundingClientRect().bottom)
  await waitFor('the details to fit', async () => (await findBottom()) <= 350)
  await page.setViewportSize({ width: 1400, height: 900 })
  await page.keyboard.press('Escape')
})

test('scripts that somebody writes into the settings file are in the drawer when it opens next', async () => {
  const { page } = tolvan
  const root = await showTask(tolvan, task)
  const drawer = page.getByRole('region', { name: 'Terminal drawer' })
  const setDrawerOpen = (isOpen: boolean) =>
    page.evaluate(
      ([{ projectId, taskId }, wanted]) => {
        const { taskManager } = appState.projects.projects.get(projectId)!.mountedProject!
        taskManager.tasks.get(taskId)!.provisionedTask!.taskView.setTerminalDrawerOpen(wanted)
      },
      [task, isOpen] as const,
    )
  await setDrawerOpen(false)
  await drawer.waitFor({ state: 'hidden' })
  const customScripts = [{ name: 'Count', command: 'echo $((6 * 7)) scripts' }]
  writeFileSync(join(root, '.tolvan.json'), JSON.stringify({ customScripts }))
  await setDrawerOpen(true)
  await drawer.getByRole('region', { name: 'Scripts' }).getByRole('button', { name: 'Run' }).click()
  await drawer.locator('.xterm-rows').getByText('42 scripts').waitFor()
})

test('the project settings name the remote that is used, and the script that lacks its command', async () => {
  const { page } = tolvan
  const repository = new TestRepository(join(folder, 'app'))
  repository.git('remote', 'add', 'upstream', repository.path)
  repository.git('fetch', '--quiet', 'upstream')
  await page.evaluate(({ projectId }) => appState.navigation.navigate('project', { projectId }), task)
  await page.getByRole('navigation', { name: 'Project' }).getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Advanced options' }).click()
  await page.getByRole('combobox', { name: 'Remote' }).getByText('upstream').waitFor()
  await page.getByRole('button', { name: 'Add script' }).click()
  await page.getByRole('textbox', { name: 'Name', exact: true }).last().fill('Seed')
  await page.getByRole('button', { name: /^Save/ }).click()
  await page.getByRole('alert').getByText('The script "Seed" needs a command').waitFor()
  await page.locator('[aria-label=Command][aria-invalid=true]').scrollIntoViewIfNeeded()
  await page.screenshot({ path: join(pictures, 'project-settings-script.png') })
})
