import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'

import { PRODUCT_NAME } from '#shared/product.ts'

import { DOCS_URL } from '../../core/links/index.ts'
import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { captureTelemetry } from '../../core/telemetry/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { SettingRow, Switch } from '../../core/ui/index.ts'
import { SettingCard } from '../setting-cards/index.ts'

const STATUS_KEY = ['telemetry:status']

/** Whether the person allows analytics, and whether they can be sent at all. */
function useTelemetryConsent() {
  const cache = useQueryClient()
  const { data, isPending: loading } = useQuery({ queryKey: STATUS_KEY, queryFn: () => rpc.telemetry.getStatus() })
  const change = useMutation({
    mutationFn: (enabled: boolean) => rpc.telemetry.setEnabled(enabled),
    onError: error => {
      log.warn('Failed to save the choice about telemetry:', error)
      toastFailure('Failed to save the setting', error)
    },
    onSettled: () => cache.invalidateQueries({ queryKey: STATUS_KEY }),
  })
  const { envDisabled = false, userOptOut = false, hasKeyAndHost = true } = data?.status ?? {}
  return {
    prefEnabled: !envDisabled && (change.isPending ? change.variables : !userOptOut),
    envDisabled,
    hasKeyAndHost,
    loading,
    setTelemetryEnabled: change.mutate,
  }
}

export function TelemetryCard() {
  const { prefEnabled, envDisabled, hasKeyAndHost, loading, setTelemetryEnabled } = useTelemetryConsent()
  return (
    <SettingCard>
      <SettingRow
        title="Privacy & Telemetry"
        description={
          <>
            Help improve {PRODUCT_NAME} by sending anonymous usage data.
            {DOCS_URL && <TelemetryLink />}
          </>
        }
        control={
          <div className="flex flex-col items-end gap-1">
            <Switch
              aria-label="Enable anonymous telemetry"
              checked={prefEnabled}
              disabled={loading || envDisabled}
              onCheckedChange={isOn => {
                captureTelemetry('setting_changed', { setting: 'telemetry' })
                setTelemetryEnabled(isOn)
              }}
            />
            {!hasKeyAndHost && (
              <small className="text-right text-caption text-foreground-passive @max-[720px]:max-w-24">
                Inactive in this build (no PostHog keys)
              </small>
            )}
          </div>
        }
      />
    </SettingCard>
  )
}

function TelemetryLink() {
  return (
    <span className="block">
      See{' '}
      <button
        type="button"
        className="text-foreground-muted underline underline-offset-3 hover:text-foreground"
        onClick={() => void rpc.app.openExternal(`${DOCS_URL}/telemetry`)}
      >
        Telemetry information <span aria-hidden>↗</span>
      </button>{' '}
      for details.
    </span>
  )
}
