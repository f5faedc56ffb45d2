import { useEffect } from 'react'

import { deepLinkOpenedChannel } from '#shared/events.ts'
import { DEEP_LINK_SCHEME } from '#shared/product.ts'

import { showModal } from '../modal-host/index.ts'
import { modalRegistry } from '../modals/index.ts'
import { navigation, type ViewId } from '../navigation/index.ts'
import { events, rpc } from '../rpc/index.ts'

/** The views that need no parameters. */
const VALID_VIEWS: readonly ViewId[] = ['home', 'library', 'automations', 'skills', 'mcp', 'settings']

/** The tabs of the settings that a link can open. "Docs" is missing because it opens an external page. */
const VALID_SETTINGS_TABS = [
  'general',
  'account',
  'clis-models',
  'integrations',
  'remote',
  'repository',
  'interface',
] as const

const MODALS: Record<string, () => void> = {
  'new-project': () => showModal('addProjectModal', { strategy: 'local', mode: 'new' }),
  consulting: () => {
    if ('consultingModal' in modalRegistry) showModal('consultingModal', {})
  },
}

/** Follows a `tolvan://` link. Anyone can create such a link, so it may only show things, never change them. */
export function handleDeepLink(link: string): void {
  const url = URL.parse(link)
  if (url?.protocol !== `${DEEP_LINK_SCHEME}:`) return
  const target = url.pathname.split('/').find(segment => segment !== '')
  switch (url.host) {
    case 'modal':
      if (target && Object.hasOwn(MODALS, target)) MODALS[target]?.()
      return
    case 'view': {
      const viewId = VALID_VIEWS.find(id => id === target)
      if (viewId) navigation.navigate(viewId)
      return
    }
    case 'settings': {
      const tab = VALID_SETTINGS_TABS.find(id => id === target)
      navigation.navigate('settings', tab && { tab })
      return
    }
    default:
  }
}

/** Follows links while the component is mounted, including one that arrived before. */
export function useDeepLink(): void {
  useEffect(() => {
    const stop = events.on(deepLinkOpenedChannel, ({ url }) => handleDeepLink(url))
    void rpc.app.consumePendingDeepLink().then(url => url && handleDeepLink(url))
    return stop
  }, [])
}
