import '../../../../tests/support/still-page.ts'
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'

import { err, ok } from '#shared/result.ts'
import type { SkillRecord } from '#shared/skills.ts'

import { ModalRenderer } from '../../core/modal-host/index.ts'
import { createModal, modalRegistry, modalStore } from '../../core/modals/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { Toaster } from '../../core/toast/index.ts'
import { AddRepositoryModal } from './add-repository-dialog.tsx'
import { SkillsView } from './index.ts'
import { SkillModal } from './skill-dialog.tsx'
import { findLogoName } from './skill-logos.ts'

vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(1000)
modalRegistry.skillModal = createModal(SkillModal)
modalRegistry.addRepositoryModal = createModal(AddRepositoryModal)
modalRegistry.confirmActionModal = createModal(({ description }) => <p>{description}</p>)

let skills: SkillRecord[]
const makeSkill = (id: string, more: Partial<SkillRecord> = {}): SkillRecord => ({
  id,
  displayName: id.toUpperCase(),
  description: `About ${id}`,
  source: 'openai',
  frontmatter: { name: id, description: '' },
  installed: false,
  ...more,
})
const source = { owner: 'openai', repo: 'skills', basePath: '', brandColor: '', isDefault: true }
const main = connectMainProcess({
  'skills.getSources': () =>
    ok([
      { ...source, id: 'openai', displayName: 'OpenAI' },
      { ...source, id: 'acme', displayName: 'Acme', isDefault: false },
    ]),
  'skills.getDetectedAgents': () =>
    ok([
      { id: 'codex', name: 'Codex', configDir: '', installed: true },
      { id: 'pi', name: 'Pi', configDir: '', installed: false },
    ]),
  'skills.getDetail': ({ skillId }) => ok(skills.find(({ id }) => id === skillId) ?? null),
  'skills.install': ({ skillId }) => {
    const skill = skills.find(({ id }) => id === skillId)!
    if (skill.installed) return err(`Skill "${skillId}" is already installed`)
    const installed = { ...skill, installed: true }
    skills = skills.map(each => (each === skill ? installed : each))
    return ok(installed)
  },
  'skills.saveAssignment': ({ skillId, ...assignment }) => {
    skills = skills.map(each => (each.id === skillId ? { ...each, ...assignment } : each))
    return ok()
  },
})

beforeEach(() => {
  cleanup()
  act(() => modalStore.closeModal())
  queryClient.clear()
  skills = ['a', 'b', 'c'].map(id => makeSkill(id))
  main.answers['skills.getCatalog'] = () => ok({ version: 2, lastUpdated: '', skills })
  render(
    <QueryClientProvider client={queryClient}>
      <SkillsView />
      <ModalRenderer />
      <Toaster />
    </QueryClientProvider>,
  )
})

const press = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }))
const tick = (name: string) => fireEvent.click(screen.getByRole('checkbox', { name }))
const openTab = async (name: RegExp) => fireEvent.click(await screen.findByRole('tab', { name }))
const shown = () => [...document.querySelectorAll('[data-row-name]')].map(({ textContent }) => textContent).join(' ')
const become = (names: string) => vi.waitFor(() => expect(shown()).toBe(names))

test('installing several skills continues after a failure, and says how many have failed and why', async () => {
  fireEvent.click(await screen.findByRole('button', { name: 'Browse Library' }))
  await become('A B C')
  expect(document.activeElement?.textContent).toBe('Library')
  tick('Select A')
  tick('Select C')
  press('Install A')
  await become('B C')
  press('Install 2')
  await screen.findByText('1 installed, 1 failed')
  screen.getByText('Skill "a" is already installed')
  await become('B')
  expect(screen.queryByRole('button', { name: /^Install \d/ })).toBeNull()
})

test('a repository is added once, also by somebody who does not wait for a slow service', async () => {
  main.answers['skills.addSource'] = () => ok({ ...source, id: 'tools', displayName: 'Tools', isDefault: false })
  main.answers['skills.refreshCatalog'] = () => ok({ version: 2, lastUpdated: '', skills })
  const addition = main.hold('skills.addSource')
  await openTab(/^Library/)
  for (let count = 0; count < 2; count++) {
    press('New Repository')
    const field = await screen.findByRole('textbox', { name: 'GitHub Repository URL' })
    fireEvent.change(field, { target: { value: 'https://github.com/acme/tools' } })
    press('Connect')
    if (count === 0) fireEvent.keyDown(field, { key: 'Escape' })
    if (count === 0) await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  }
  addition.release()
  await screen.findByText('Tools connected')
  expect(main.asked('skills.addSource')).toHaveLength(1)
})

test('an installed skill is given to agents, and shows that when it is opened again', async () => {
  skills = [makeSkill('a', { installed: true, agentIds: ['pi'], projectIds: [] })]
  await queryClient.invalidateQueries()
  await become('A')
  press('A')
  const dialog = within(await screen.findByRole('dialog'))
  fireEvent.click(await dialog.findByRole('button', { name: 'Codex' }))
  fireEvent.click(dialog.getByRole('button', { name: 'Save' }))
  await vi.waitFor(() => expect(modalStore.isOpen).toBe(false))
  // Agents that are not on this machine at the moment keep the skill.
  expect(main.asked('skills.saveAssignment')).toEqual([[{ skillId: 'a', agentIds: ['pi', 'codex'], projectIds: [] }]])
  press('Configure A')
  const again = await screen.findByRole('button', { name: 'Codex' })
  await vi.waitFor(() => expect(again.getAttribute('aria-pressed')).toBe('true'))
})

test('the list says which agents have a skill, and if none has it', async () => {
  const agentIds = ['codex']
  skills = [
    makeSkill('a', { installed: true }),
    makeSkill('b', { installed: true, agentIds }),
    // Only agents in the project have it.
    makeSkill('c', { installed: true, agentIds, projectIds: ['p'] }),
  ]
  await queryClient.invalidateQueries()
  await become('A B C')
  expect([screen.getAllByText('No agent has it yet'), screen.getAllByTitle('Codex')].map(all => all.length)).toEqual([
    1, 1,
  ])
})

test('an installed skill can be taken from its last agent, and is only deleted after a question', async () => {
  skills = [makeSkill('a', { installed: true, agentIds: ['codex'], projectIds: [] })]
  await queryClient.invalidateQueries()
  await become('A')
  press('A')
  fireEvent.click(await screen.findByRole('button', { name: 'Codex' }))
  press('Save')
  await vi.waitFor(() => expect(skills[0]!.agentIds).toEqual([]))
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  press('A')
  fireEvent.click(await screen.findByRole('button', { name: 'Uninstall' }))
  await screen.findByText(/everything that you have changed/)
  expect(main.asked('skills.uninstall')).toEqual([])
})

test('what lies in a folder of the person’s agents is only shown', async () => {
  const localPath = '/home/me/.claude/skills/a'
  skills = [makeSkill('a', { source: 'local', installed: true, isForeign: true, localPath })]
  await queryClient.invalidateQueries()
  await become('A')
  press('A')
  const dialog = within(await screen.findByRole('dialog'))
  dialog.getByText(/It is in \/home\/me\/.claude\/skills\/a, where only you change it/)
  expect(dialog.getAllByRole('button').map(({ textContent }) => textContent?.trim())).toEqual(['Close', 'Open'])
})

test('a refresh says which repositories did not answer', async () => {
  await openTab(/^Library/)
  await become('A B C')
  main.answers['skills.refreshCatalog'] = () =>
    ok({ version: 2, lastUpdated: '', skills, failures: { openai: 'No network', acme: 'No network' } })
  press('Refresh catalog')
  await screen.findByText('OpenAI, Acme: No network')
})

test('a search that hides all skills does not claim that none are installed', async () => {
  skills = [makeSkill('a', { installed: true }), makeSkill('old', { source: 'removed' })]
  await queryClient.invalidateQueries()
  await become('A')
  fireEvent.change(screen.getByRole('textbox', { name: 'Search skills' }), { target: { value: ' zzz ' } })
  await screen.findByText('No skills match your search.')
  fireEvent.change(screen.getByRole('textbox', { name: 'Search skills' }), { target: { value: ' ABOUT ' } })
  await become('A')
  // The repository of the other one was removed.
  await openTab(/^Library/)
  await screen.findByText('No skills match your search.')
})

test('a catalog that could not be loaded is not shown as empty', async () => {
  await openTab(/^Library/)
  await become('A B C')
  cleanup()
  queryClient.clear()
  main.answers['skills.getCatalog'] = () => err('The folder is locked')
  render(<SkillsView />, { wrapper: props => <QueryClientProvider client={queryClient} {...props} /> })
  expect((await screen.findByRole('alert')).textContent).toContain('The folder is locked')
})

test.each([
  ['figma', 'acme', 'figma'],
  ['my-figma-tool', 'acme', 'figma'],
  ['swiftui-ios', 'acme', 'swift'],
  ['gh-ios', 'acme', 'xcode'],
  ['gh-pages', 'acme', 'github'],
  ['ghost', 'openai', 'openai'],
  ['ghost', 'acme', undefined],
])('the logo of %s from %s is %s', (id, from, logo) => {
  expect(findLogoName(id, from)).toBe(logo)
})
