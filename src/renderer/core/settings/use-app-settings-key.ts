import {
  queryOptions,
  useMutation,
  useMutationState,
  useQuery,
  useQueryClient,
  type QueryClient,
} from '@tanstack/react-query'
import { useCallback } from 'react'

import type { AppSettings, AppSettingsKey, SettingWithMeta } from '#shared/settings.ts'

import { log } from '../log/index.ts'
import { queryClient } from '../query-cache/index.ts'
import { rpc } from '../rpc/index.ts'
import { toastFailure } from '../toast/index.ts'

/** Cached values stay valid for long, because each change is reported and then invalidates them. */
const STALE_AFTER_MS = 5 * 60_000

const settingQuery = <K extends AppSettingsKey>(key: K) =>
  queryOptions({
    queryKey: ['appSettings', key, 'meta'],
    queryFn: () => rpc.appSettings.getWithMeta(key) as Promise<SettingWithMeta<AppSettings[K]>>,
    staleTime: STALE_AFTER_MS,
  })

/** Loads the settings that affect the first frame, so that it is not rendered twice. */
export async function readFirstSettings(): Promise<void> {
  const keys = ['theme', 'keyboard', 'interface'] as const
  await Promise.all(keys.map(key => queryClient.prefetchQuery(settingQuery(key))))
}

/** A change to a setting: some fields of a record, or a new value. */
type Change<T> = T extends object ? Partial<T> : T

function merge<T>(current: T, change: Change<T>): T {
  const areRecords = [current, change].every(value => typeof value === 'object' && value !== null)
  return (areRecords ? { ...current, ...change } : change) as T
}

/** Finds the changes of a setting that are being saved. Each of them also counts until the setting was read again. */
const unsaved = (key: AppSettingsKey) => ({ mutationKey: ['appSettings', key, 'update'], status: 'pending' as const })

/** Returns the value with all changes that are being saved. If one of them fails, only that one is missing then. */
function withUnsaved<K extends AppSettingsKey>(cache: QueryClient, key: K, stored: AppSettings[K]): AppSettings[K] {
  const changes = cache.getMutationCache().findAll(unsaved(key))
  return changes.reduce((value, { state }) => merge(value, state.variables as Change<AppSettings[K]>), stored)
}

/** For code outside components. The value includes changes that were just made. */
export async function readAppSetting<K extends AppSettingsKey>(key: K): Promise<AppSettings[K]> {
  return withUnsaved(queryClient, key, (await queryClient.fetchQuery(settingQuery(key))).value)
}

export interface AppSetting<T> {
  /** This field and the next two are undefined until the setting has loaded. */
  value: T | undefined
  defaults: T | undefined
  overrides: SettingWithMeta<T>['overrides'] | undefined
  isLoading: boolean
  isSaving: boolean
  isOverridden: boolean
  isFieldOverridden: (field: keyof T) => boolean
  /** Shows the change at once in all screens, and undoes it when it cannot be saved. */
  update: (change: Change<T>, onSaved?: () => void) => void
  reset: () => void
  resetField: (field: keyof T & string, onSaved?: () => void) => void
}

/** Returns one of the program's settings, and functions to change it. All components share the same value. */
export function useAppSettingsKey<K extends AppSettingsKey>(key: K): AppSetting<AppSettings[K]> {
  const cache = useQueryClient()
  const query = settingQuery(key)
  const { data, isPending } = useQuery(query)
  const changes = useMutationState({ filters: unsaved(key), select: ({ state }) => state.variables })
  // Also while no component uses the setting, so that the next one does not begin with an old value.
  const readAgain = () => cache.invalidateQueries({ queryKey: query.queryKey, refetchType: 'all' })

  const update = useMutation<void, Error, Change<AppSettings[K]>>({
    mutationKey: unsaved(key).mutationKey,
    mutationFn: async () => {
      // If the setting has not loaded yet, load it first, or its other fields would be lost.
      const { value } = await cache.ensureQueryData(query)
      await rpc.appSettings.update(key, withUnsaved(cache, key, value))
    },
    onError: error => {
      log.warn(`Failed to save the setting "${key}":`, error)
      toastFailure('Failed to save the setting', error)
      void readAgain()
    },
    // Returned, so that the change counts as unsaved until the stored value contains it.
    onSuccess: readAgain,
  })
  const reset = useMutation({
    mutationFn: () => rpc.appSettings.reset(key),
    onError: error => {
      log.warn(`Failed to reset the setting "${key}":`, error)
      toastFailure('Failed to reset the setting', error)
    },
    onSuccess: readAgain,
  })

  const save = update.mutateAsync
  const saveNow = useCallback(
    (change: Change<AppSettings[K]>, onSaved?: () => void) => void save(change).then(onSaved, () => {}),
    [save],
  )
  const overrides = data?.overrides
  return {
    value:
      data &&
      changes.reduce<AppSettings[K]>((value, change) => merge(value, change as Change<AppSettings[K]>), data.value),
    defaults: data?.defaults,
    overrides,
    isLoading: isPending,
    isSaving: changes.length > 0,
    isOverridden: typeof overrides === 'object' ? Object.keys(overrides).length > 0 : overrides !== undefined,
    isFieldOverridden: field => typeof overrides === 'object' && Object.hasOwn(overrides, field),
    update: saveNow,
    reset: () => reset.mutate(),
    // Like any other change, so that the next one does not bring the old value back.
    resetField: (field, onSaved) => {
      const { [field]: initial } = (data?.defaults ?? {}) as Partial<AppSettings[K]>
      saveNow({ [field]: initial } as Change<AppSettings[K]>, onSaved)
    },
  }
}
