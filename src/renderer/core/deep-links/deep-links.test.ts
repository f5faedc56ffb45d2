import { beforeEach, expect, test, vi } from 'vitest'

import { createModal, modalRegistry, modalStore } from '../modals/index.ts'
import { navigation } from '../navigation/index.ts'
import { views } from '../views/index.ts'
import { handleDeepLink } from './deep-links.ts'

vi.stubGlobal('tolvan', { invoke: () => Promise.resolve(null) })
const Nothing = () => null
for (const id of ['home', 'library', 'settings', 'project', 'task'] as const) views[id] = { MainPanel: Nothing }
modalRegistry.addProjectModal = createModal(Nothing)

beforeEach(() => {
  navigation.navigate('library', { tab: 'skills' })
  navigation.updateViewParams('settings', { tab: 'account' })
})

/** Follows a link. Returns the view and its tab, or the dialog that it opened. */
function follow(link: string): string {
  handleDeepLink(link)
  if (modalStore.activeModalId) return `${modalStore.activeModalId} ${JSON.stringify(modalStore.activeModalArgs)}`
  const { currentViewId, viewParamsStore } = navigation
  return `${currentViewId} ${Reflect.get(viewParamsStore[currentViewId] ?? {}, 'tab') ?? ''}`.trim()
}

const STAYS = 'library skills'

test.each([
  ['tolvan://view/home', 'home'],
  ['TOLVAN://view/settings', 'settings account'],
  ['tolvan://settings', 'settings account'],
  ['tolvan://settings/docs', 'settings account'],
  ['tolvan://settings/remote/more?x=1#y', 'settings remote'],
  ['tolvan://modal/new-project', 'addProjectModal {"strategy":"local","mode":"new"}'],
  ['tolvan://view/task', STAYS],
  ['tolvan://view/project', STAYS],
  ['tolvan://VIEW/home', STAYS],
  ['tolvan://view/Home', STAYS],
  ['tolvan://view', STAYS],
  ['tolvan://modal/constructor', STAYS],
  ['tolvan://modal/consulting', STAYS], // There is no such dialog.
  ['tolvan://other/home', STAYS],
  ['https://view/home', STAYS],
  ['no link', STAYS],
])('%s', (link, shown) => {
  expect(follow(link)).toBe(shown)
})
