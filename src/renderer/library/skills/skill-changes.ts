/*
 * Holds the hooks that change skills and their sources: they call the main process, report
 * failures in a toast and bring the affected queries up to date. Installations share one mutation
 * key, so any component can see which are running, wherever they were started. The functions
 * handed out do not throw, so callers need no error handling of their own.
 */
import { useMutation, useMutationState, useQueryClient } from '@tanstack/react-query'
import { useCallback } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { captureTelemetry } from '../../core/telemetry/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { catalogQuery, detailQuery, sourcesQuery } from './skill-queries.ts'

const INSTALL = ['skills', 'install']

/** The ids of the skills that are being installed at the moment. */
export function useInstalling(): Set<string> {
  const ids = useMutationState({
    filters: { mutationKey: INSTALL, status: 'pending' },
    // The variables of a mutation are the argument it was started with, here the skill's id. The
    // cast holds only as long as nothing else with this key takes another argument.
    select: mutation => mutation.state.variables as string,
  })
  return new Set(ids)
}

const MAX_REASONS = 3

/** Without a network, all failures have the same reason. */
function summarize(failures: string[]): string {
  // The Set drops repeated reasons and keeps the order. Five different ones give three lines and
  // "and 2 more", ten equal ones give one line, and none gives an empty string.
  const reasons = [...new Set(failures)]
  const rest = reasons.length - MAX_REASONS
  return [...reasons.slice(0, MAX_REASONS), ...(rest > 0 ? [`and ${rest} more`] : [])].join('\n')
}

/** Functions that install skills, and show whether it worked. */
export function useInstall() {
  const cache = useQueryClient()
  const { mutateAsync } = useMutation({
    mutationKey: INSTALL,
    mutationFn: async (skillId: string) => dataOf(await rpc.skills.install({ skillId })),
    onSuccess: (_, skillId) => {
      // Undefined if the catalog is not cached or does not list the skill; the event is then sent
      // without a known source.
      const known = cache.getQueryData(catalogQuery.queryKey)?.skills.find(({ id }) => id === skillId)
      captureTelemetry('skill_installed', { source: known?.source })
      void cache.invalidateQueries(detailQuery(skillId))
      // Returned, so that the installation stays pending until the catalog on screen is fetched
      // again. Otherwise the skill could briefly appear as neither installing nor installed.
      return cache.invalidateQueries(catalogQuery)
    },
  })

  const install = useCallback(
    async (skillId: string): Promise<void> => {
      try {
        await mutateAsync(skillId)
        toast({
          title: 'Skill installed',
          description: `${skillId} installed — configure agents or projects below.`,
        })
      } catch (error) {
        toastFailure('Install failed', error)
      }
    },
    [mutateAsync],
  )

  /** Installs one skill after the other, and reports all of them together. */
  const installAll = async (skillIds: string[]): Promise<void> => {
    const failures: string[] = []
    for (const id of skillIds) {
      // Caught for each skill, so that one failure does not stop the rest. With two failures among
      // five skills, the toast says "3 installed, 2 failed".
      await mutateAsync(id).catch((error: unknown) => failures.push(errorMessage(error)))
    }
    const count = skillIds.length - failures.length
    if (failures.length > 0) toastFailure(`${count} installed, ${failures.length} failed`, summarize(failures))
    else toast({ title: `${count} ${count === 1 ? 'skill' : 'skills'} installed` })
  }
  return { install, installAll }
}

/** Functions that change what is installed or offered. They return whether it worked, and show why not. */
export function useSkillChanges() {
  const cache = useQueryClient()
  // `work` signals a failure by throwing, which is why the answers go through `dataOf`. Whatever
  // follows that call in `work` happens only on success.
  const attempt = async (failure: string, work: () => Promise<void>): Promise<boolean> => {
    try {
      await work()
      return true
    } catch (error) {
      toastFailure(failure, error)
      return false
    }
  }
  return {
    uninstall: (skillId: string) =>
      attempt('Uninstall failed', async () => {
        dataOf(await rpc.skills.uninstall({ skillId }))
        captureTelemetry('skill_uninstalled')
        toast({ title: 'Skill removed', description: 'Skill uninstalled successfully' })
        void cache.invalidateQueries(detailQuery(skillId))
        void cache.invalidateQueries(catalogQuery)
      }),
    saveAssignment: (skillId: string, agentIds: string[], projectIds: string[]) =>
      attempt('Failed to save assignment', async () => {
        dataOf(await rpc.skills.saveAssignment({ skillId, agentIds, projectIds }))
        void cache.invalidateQueries(detailQuery(skillId))
        void cache.invalidateQueries(catalogQuery)
      }),
    removeSource: (id: string) =>
      attempt('Failed to remove the repository', async () => {
        dataOf(await rpc.skills.removeSource({ id }))
        void cache.invalidateQueries(sourcesQuery)
        // The catalog lists skills by source, so it is out of date too once a source is gone.
        void cache.invalidateQueries(catalogQuery)
      }),
  }
}

/** Asks the repositories again what they offer. */
export function useRefreshCatalog() {
  const cache = useQueryClient()
  const { mutate, isPending } = useMutation({
    mutationFn: async () => dataOf(await rpc.skills.refreshCatalog()),
    onSuccess: catalog => {
      // Replaces the catalog even if some sources failed, as the answer carries their failures
      // along.
      cache.setQueryData(catalogQuery.queryKey, catalog)
      void cache.invalidateQueries(sourcesQuery)
      // Invalidating keeps the cached sources in place while they reload, so their names can still
      // be read. A source that is not among them appears by its id.
      const sources = cache.getQueryData(sourcesQuery.queryKey) ?? []
      const nameOf = (sourceId: string) => sources.find(({ id }) => id === sourceId)?.displayName ?? sourceId
      const failures = Object.entries(catalog.failures ?? {})
      // Names all sources with the same reason in one line. If x and y are both "offline", each
      // gives "x, y: offline", and `summarize` drops the repetition.
      const explain = (reason: string) => {
        const names = failures.flatMap(([id, each]) => (each === reason ? nameOf(id) : []))
        return `${names.join(', ')}: ${reason}`
      }
      const reasons = summarize(failures.map(([, reason]) => explain(reason)))
      if (reasons) toastFailure('Failed to refresh catalog', reasons)
    },
    onError: error => toastFailure('Failed to refresh catalog', error),
  })
  return { refresh: () => mutate(), isRefreshing: isPending }
}
