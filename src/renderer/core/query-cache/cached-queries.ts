import type { Query } from '@tanstack/react-query'

import {
  dependencyStatusUpdatedChannel,
  gitRefChangedChannel,
  gitWorkspaceChangedChannel,
  prSyncProgressChannel,
  settingChangedChannel,
} from '#shared/events.ts'

import { events } from '../rpc/index.ts'
import { onHostConnected } from '../ssh-connections/index.ts'
import { queryClient } from './query-client.ts'

function readAgain(isMeant: (queryKey: readonly unknown[]) => boolean): void {
  void queryClient.invalidateQueries({ predicate: ({ queryKey }) => isMeant(queryKey) })
}

/** Loads cached answers again when an event says that they may have changed. */
export function wireQueryInvalidation(): void {
  events.on(prSyncProgressChannel, ({ remoteUrl, status }) => {
    if (status !== 'running' && status !== 'done') return
    readAgain(([what, , repositoryUrl]) => what === 'pull-requests' && repositoryUrl === remoteUrl)
  })
  events.on(gitRefChangedChannel, ({ kind }) => {
    if (kind === 'remote-refs') readAgain(([, what]) => what === 'pr-commits')
  })
  events.on(gitWorkspaceChangedChannel, ({ workspaceId, kind }) => {
    if (kind === 'head') readAgain(([where, what]) => where === workspaceId && what === 'local-commits')
  })
  events.on(dependencyStatusUpdatedChannel, ({ connectionId }) => {
    // Which agents are installed is known only some time after the start.
    if (!connectionId) readAgain(([what, which]) => what === 'mcp' && which === 'providers')
  })
  events.on(settingChangedChannel, ({ key }) => {
    // Also while no screen shows them, since the next one would begin with the old value.
    const isMeant = ({ queryKey: [what, setting] }: Query) =>
      key === 'providerConfigs' ? what === 'providerSettings' : what === 'appSettings' && setting === key
    void queryClient.invalidateQueries({ predicate: isMeant, refetchType: 'all' })
  })
  onHostConnected(() => void queryClient.invalidateQueries({ predicate: ({ state }) => state.status === 'error' }))
}
