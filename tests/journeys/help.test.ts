import { join } from 'node:path'

import { afterAll, beforeAll, expect, test, vi } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { startAccounts, type Accounts } from '../support/accounts.ts'
import { startHttpService } from '../support/http-service.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'

// The maker of a published build, with a hosted account service, a video and a chat service that takes feedback.

const pictures = join(import.meta.dirname, '../output')
const WEBHOOK = 'https://chat.example/api/webhooks/1/token'
let accounts: Accounts
let videos: Awaited<ReturnType<typeof startHttpService>>
let tolvan: Tolvan

beforeAll(async () => {
  videos = await startHttpService(() => ({ headers: { 'Content-Type': 'text/html' }, text: 'The video' }))
  accounts = await startAccounts()
  vi.stubEnv('TOLVAN_BUILD_MAKER_NAME', 'Mira Example')
  vi.stubEnv('TOLVAN_BUILD_VIDEO_URL', `${videos.url}/embed/introduction`)
  vi.stubEnv('TOLVAN_BUILD_FEEDBACK_URL', WEBHOOK)
  tolvan = await launchTolvan({
    signedOut: true,
    link: 'tolvan://modal/consulting',
    env: { TOLVAN_ACCOUNT_URL: accounts.url, TOLVAN_ACCOUNT_KEY: accounts.key },
  })
})
afterAll(async () => {
  await tolvan?.close()
  await Promise.all([accounts?.close(), videos?.close()])
  vi.unstubAllEnvs()
})

test('the introduction plays when a new person asks for it', async () => {
  const { page } = tolvan
  await page.getByRole('button', { name: 'Entrar com Google' }).click()
  await page.getByText('Mira Example').waitFor()
  expect(videos.requests).toEqual([])
  await page.getByRole('button', { name: 'Introdução ao Tolvan' }).click()
  const { path } = await videos.request(() => true)
  expect(path).toBe('/embed/introduction?rel=0&modestbranding=1&autoplay=1')
})

test('a message to the maker is not lost when it can’t be sent', async () => {
  const { page } = tolvan
  // The link with which the program was started opens the dialog as soon as there is a workspace.
  await tolvan.invoke('account.completeOnboarding')
  const dialog = page.getByRole('dialog', { name: 'Trabalhe com Mira' })
  await dialog.getByRole('textbox').fill('Um agente')
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  accounts.disturb('POST /rest/v1/leads', { status: 503 })
  await page.keyboard.press('Control+Enter')
  await dialog.getByRole('alert').waitFor()
  await page.screenshot({ path: join(pictures, 'contact.png') })
  expect(await dialog.getByRole('textbox').inputValue()).toBe('Um agente')
  await page.keyboard.press('Control+Enter')
  await dialog.waitFor({ state: 'hidden' })
  const sent = accounts.requests.filter(({ path }) => path.startsWith('/rest/v1/leads')).map(({ body }) => body)
  expect(sent).toEqual([
    expect.objectContaining({ message: 'Um agente' }),
    expect.objectContaining({ message: 'Um agente' }),
  ])
  await page.getByRole('button', { name: 'Work with Mira' }).click()
  await dialog.waitFor()
  await page.keyboard.press('Escape')
})

test('feedback goes to the address of the build, and the page can reach no other', async () => {
  const { page } = tolvan
  const bodies: (string | null)[] = []
  await page.route('https://chat.example/**', route => {
    bodies.push(route.request().postData())
    return route.fulfill({ status: 204, headers: { 'Access-Control-Allow-Origin': '*' } })
  })
  await page.getByRole('button', { name: 'Help & Feedback' }).click()
  await page.getByRole('textbox', { name: 'Feedback details' }).fill('It jumps')
  expect(await accessibilityFaults(page, '[data-slot=dialog-content]')).toEqual([])
  await page.screenshot({ path: join(pictures, 'feedback.png') })
  await page.keyboard.press('Control+Enter')
  await page.getByText('Thanks for your feedback!').waitFor()
  expect(bodies).toEqual([expect.stringMatching(/^\{"content":"It jumps\\n\\nTolvan Version: [\d.]+"\}$/)])
  const reach = (url: string) =>
    page.evaluate(
      address =>
        fetch(address)
          .then(() => 'reached')
          .catch(String),
      url,
    )
  expect(await reach('https://chat.example/api/webhooks/2/other')).toBe('TypeError: Failed to fetch')
})
