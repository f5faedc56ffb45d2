/*
 * Shows the running version, the state of an update and the button for the next step, all read
 * from the shared update store. The usual path goes from checking to available, downloading,
 * downloaded and installing: the buttons call the store, the store changes its status, and the
 * observers draw the text, button and progress bar that belong to it. Nothing about the update is
 * kept in the components.
 */
import { Check, Download, RefreshCw, RotateCw, TriangleAlert } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect, useRef, type ReactNode } from 'react'

import { PRODUCT_NAME } from '#shared/product.ts'

import { Badge, Button, cn, IconButton, SettingRow, Spinner } from '../../core/ui/index.ts'
import { formatBytes } from '../../parts/files/index.ts'
import { updateStore } from '../../stores/updates/index.ts'
import { SettingCard } from '../setting-cards/index.ts'

const waiting = <Spinner className="mr-1.5 inline size-3 align-[-1.5px]" />
const done = <Check aria-hidden className="mr-1.5 inline size-3 align-[-1.5px] text-status-completed" />

/** Shows which version runs, and installs a newer one. */
export const UpdateCard = observer(() => {
  // When updatesItself is false, the row has neither the check button nor an action. The check
  // button also goes away once an update is downloaded or being installed, and is disabled during
  // a check.
  const { state, currentVersion, updatesItself, isSought } = updateStore
  const row = useRef<HTMLDivElement>(null)
  // Runs after the first render and again when isSought changes, so the card is also scrolled into
  // view if it is sought while already on screen. The store is told only after the scrolling was
  // requested.
  useEffect(() => {
    if (!isSought) return
    row.current?.scrollIntoView({ block: 'center' })
    updateStore.noteShown()
  }, [isSought])
  return (
    <SettingCard>
      <div ref={row}>
        <SettingRow
          title={
            <>
              Version{' '}
              {currentVersion && (
                <Badge variant="secondary" className="ml-1">
                  v{currentVersion}
                </Badge>
              )}
            </>
          }
          description={<span role="status">{describe()}</span>}
          control={
            updatesItself && (
              <>
                {!['downloaded', 'installing'].includes(state.status) && (
                  <IconButton
                    label="Check for updates"
                    size="icon-sm"
                    disabled={state.status === 'checking'}
                    onClick={() => void updateStore.check()}
                  >
                    <RefreshCw
                      className={cn(state.status === 'checking' && 'animate-spin motion-reduce:animate-none')}
                    />
                  </IconButton>
                )}
                <Action />
              </>
            )
          }
        />
        {state.status === 'downloading' && <Progress {...state.progress} />}
      </div>
    </SettingCard>
  )
})

/**
 * Called as a plain function while UpdateCard renders, so the observer around UpdateCard tracks
 * what is read here. Called outside an observer, the text would not follow the store.
 */
function describe(): ReactNode {
  const { state, updatesItself, progressLabel } = updateStore
  // This comes before the status, so such a copy shows the same sentence whatever the status is.
  if (!updatesItself) return 'This copy does not update itself.'
  switch (state.status) {
    case 'checking':
      return <>{waiting}Checking for updates...</>
    case 'available':
      // The version can be empty, and then the sentence does without it.
      return state.info.version ? `Version ${state.info.version} is available` : 'An update is available'
    case 'downloading':
      return `Downloading update (${progressLabel})`
    case 'downloaded':
      return (
        <span className="text-status-completed">
          {done}Update ready. Restart {PRODUCT_NAME} to use the new version.
        </span>
      )
    case 'installing':
      return (
        <>
          {waiting}Installing update. {PRODUCT_NAME} will close and restart automatically — this may take a few seconds.
        </>
      )
    // The text is the same for every error, and the reason is not shown.
    case 'error':
      return (
        <>
          <span className="mr-1.5 inline-flex rounded-chip bg-warning/16 p-0.5 align-[-3px] text-warning">
            <TriangleAlert aria-hidden className="size-3" />
          </span>
          Update temporarily unavailable — please try again later
        </>
      )
    // Every status without a case of its own ends here.
    default:
      return <>{done}You&apos;re up to date.</>
  }
}

/** The button keeps the focus, so that the person can restart by the same key after the download. */
const BUSY = {
  variant: 'outline',
  size: 'sm',
  disabled: true,
  focusableWhenDisabled: true,
  className: 'data-disabled:pointer-events-none data-disabled:opacity-50',
} as const

/**
 * An observer of its own, because it is rendered as a component and its store reads are not
 * tracked by UpdateCard.
 */
const Action = observer(() => {
  switch (updateStore.state.status) {
    case 'available':
      return (
        <Button variant="outline" size="sm" onClick={() => void updateStore.download()}>
          <Download /> Download
        </Button>
      )
    // The Button stands at the same place in the tree as in the case before, so React keeps its
    // element and with it the focus. A different wrapper or key here would lose both.
    case 'downloading':
      return (
        <Button {...BUSY}>
          <Spinner size="sm" /> Downloading
        </Button>
      )
    case 'downloaded':
      return (
        <Button size="sm" onClick={() => void updateStore.install()}>
          <RotateCw /> Restart
        </Button>
      )
    case 'installing':
      return (
        <Button {...BUSY}>
          <Spinner size="sm" /> Installing
        </Button>
      )
    // In the remaining statuses the check button is the only control.
    default:
      return null
  }
})

/**
 * All fields are optional because the progress is spread into the props and may lack any of them.
 */
interface ProgressProps {
  percent?: number
  transferred?: number
  total?: number
}

/**
 * A missing percent counts as 0, which gives an empty bar. For 41.6 the bar is 41.6% wide, while
 * assistive technology is told 42. The line with the byte counts is left out until one of them is
 * above 0.
 */
function Progress({ percent = 0, transferred = 0, total = 0 }: ProgressProps) {
  return (
    <div className="mt-3">
      <div
        role="progressbar"
        aria-label="Download"
        aria-valuenow={Math.round(percent)}
        className="h-1 overflow-hidden rounded-full bg-selected"
      >
        <div
          className="h-full rounded-full bg-accent-fill transition-[width] ease-linear"
          style={{ width: `${percent}%` }}
        />
      </div>
      {(total > 0 || transferred > 0) && (
        <p className="mt-1.5 text-small text-foreground-passive tabular-nums">
          {formatBytes(transferred)} / {formatBytes(total)}
        </p>
      )}
    </div>
  )
}
