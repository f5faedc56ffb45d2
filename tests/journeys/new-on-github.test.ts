import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { EDITED_FILE, taskForAgent, writeAgent } from '../support/agent.ts'
import { servePullRequests } from '../support/github-pull-requests.ts'
import { startGitHubServer, type GitHubServer } from '../support/github-server.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'

const pictures = resolve(import.meta.dirname, '../output')
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-new-on-github-')))
/** Git's settings of the person, which do not name them yet. */
const settings = join(folder, 'github-gitconfig')

let github: GitHubServer
let served: ReturnType<typeof servePullRequests>
let tolvan: Tolvan
let token: string
let pictureCount = 0

beforeAll(async () => {
  mkdirSync(pictures, { recursive: true })
  github = await startGitHubServer({ folder })
  token = github.addUser('ada')
  const nameless = readFileSync(settings, 'utf8').replace(/\[user\][^[]*/, '[user]\n\tuseConfigOnly = true\n')
  writeFileSync(settings, nameless)
  writeAgent(join(folder, 'bin/claude'))
  tolvan = await launchTolvan({ env: { ...github.env, PATH: `${join(folder, 'bin')}:${process.env.PATH}` } })
})
afterAll(async () => {
  await tolvan?.close()
  await github?.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

const picture = (name: string) =>
  tolvan.page.screenshot({ path: join(pictures, `new-on-github-${++pictureCount}-${name}.png`) })
const requests = () => tolvan.page.getByRole('region', { name: 'Pull Requests' })
const button = (name: string) => tolvan.page.getByRole('button', { name, exact: true })
/** Runs git in a task's folder, as an agent does. */
const gitIn = (cwd: string, ...args: string[]) =>
  execFileSync('git', args, { cwd, encoding: 'utf8', env: { PATH: process.env.PATH, ...github.env } }).trim()

test('a person connects GitHub and creates a project, also if git does not know their name yet', async () => {
  const { page } = tolvan
  await button('Create New Project').click()
  await button('Connect GitHub').click()
  const { userCode } = await tolvan.nextEvent('github:auth:device-code')
  const { promise: delay, resolve: tellOwners } = Promise.withResolvers<'as usual'>()
  github.disturb('GET /user/orgs', delay, delay, delay)
  github.answerSignIn(userCode, { access_token: token })
  const addProject = page.getByRole('dialog', { name: 'Add Project' })
  await addProject.getByLabel('Repository Name').fill('shop')
  // The person is done before GitHub has told who can own it.
  await addProject.getByText('Loading…').waitFor()
  await page.keyboard.press('Control+Enter')
  tellOwners('as usual')
  await page.getByRole('alert').waitFor()
  await picture('nameless')
  appendFileSync(settings, '[user]\n\tname = Ada\n\temail = ada@example.com\n')
  await button('Try again').click()
  await addProject.locator('button:enabled', { hasText: /^Create/ }).click()
  await button('Pull Requests').waitFor()
  expect(github.gitRepositories.get('ada/shop')!.git('log', '--format=%s', 'main')).toBe('Initial commit')
})

test('an agent names its branch and opens a pull request by itself', async () => {
  const { page } = tolvan
  served = servePullRequests(github, 'ada/shop')
  await page.keyboard.press('Control+n')
  const createTask = page.getByRole('dialog', { name: 'Create Task' })
  await createTask.getByRole('textbox', { name: 'Prompt' }).fill('Mend it')
  await createTask.locator('button:enabled', { hasText: /^Create/ }).click()
  await page.getByText('Do you allow me to go on?').waitFor()
  await page.keyboard.press('Control+Shift+1')
  const [task] = await tolvan.invoke('tasks.getTasks')
  const path = await tolvan.invoke('tasks.getTaskPath', task.id)
  gitIn(path, 'branch', '-m', 'mend-the-cart')

  await page.getByText('mend-the-cart').first().waitFor()
  await requests().getByRole('button', { name: 'Create PR', exact: true }).click()
  const dialog = page.getByRole('dialog', { name: 'Create Pull Request' })
  await dialog.getByText('mend-the-cart').waitFor()
  await dialog.getByText(/uncommitted changes, which will not be in/).waitFor()
  await dialog.getByLabel('Title').fill('Mend the cart')
  await picture('typed')
  await page.keyboard.press('Escape')
  await requests().getByRole('button', { name: 'Create PR', exact: true }).click()
  expect(await dialog.getByLabel('Title').inputValue()).toBe('Mend the cart')
  await page.keyboard.press('Escape')

  gitIn(path, 'add', EDITED_FILE)
  gitIn(path, 'commit', '-q', '-m', 'Mend the cart')
  gitIn(path, 'push', '-q', '-u', 'origin', 'HEAD')
  served.add({ headRefName: 'mend-the-cart', title: 'The cart is mended' })
  await requests().getByText('The cart is mended').waitFor()
  await requests().getByText('Ready to merge').waitFor()
  await picture('opened')

  served.change(1, { state: 'MERGED' })
  // The person was on GitHub's page for a minute.
  await page.evaluate(() => {
    const { now } = Date
    Date.now = () => now() + 60_000
    dispatchEvent(new Event('focus'))
  })
  await requests().getByRole('img', { name: 'Merged' }).waitFor()
  await picture('merged')
})

test('a project that was only here gets a repository into which its tasks can be merged', async () => {
  const { page } = tolvan
  const repository = TestRepository.create(join(folder, 'blog'))
  repository.commit('first', { 'a.txt': 'a' })
  repository.git('branch', 'develop')
  const { id } = await tolvan.invoke('projects.createLocalProject', { name: 'blog', path: repository.path })
  await page.reload()
  await page.getByRole('navigation', { name: 'Sidebar' }).getByRole('button', { name: 'blog', exact: true }).click()
  await tolvan.invoke(
    'tasks.createTask',
    taskForAgent(id, 'post', { sourceBranch: { type: 'local', branch: 'develop' } }),
  )
  await page.reload()
  await page.getByRole('main').getByText('post', { exact: true }).click()
  await page.keyboard.press('Control+Shift+1')

  github.revoke(token)
  await button('Add Remote').click()
  const addRemote = page.getByRole('dialog', { name: 'Add Remote' })
  await addRemote.getByText('GitHub does not accept your sign-in any more').waitFor()
  await picture('refused')
  await button('Connect GitHub').click()
  const { userCode } = await tolvan.nextEvent('github:auth:device-code')
  github.answerSignIn(userCode, { access_token: github.addUser('ada') })
  await addRemote.locator('button:enabled', { hasText: 'Create & Publish' }).click()
  await addRemote.waitFor({ state: 'hidden' })
  const remote = github.gitRepositories.get('ada/blog')!
  expect(remote.git('branch', '--format=%(refname:short)').split('\n')).toEqual([
    'develop',
    'main',
    expect.stringContaining('post'),
  ])
  await picture('published')
  await requests().getByRole('button', { name: 'Create PR', exact: true }).click()
  await page.getByRole('dialog', { name: 'Create Pull Request' }).getByText('origin/develop').waitFor()
  await picture('proposed')
})
