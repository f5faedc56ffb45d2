import { useQuery } from '@tanstack/react-query'
import { ChevronDown } from 'lucide-react'

import { getIconUrl } from '../../core/images/index.ts'
import { modalStore } from '../../core/modals/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { useAppSettingsKey } from '../../core/settings/index.ts'
import { useShortcut } from '../../core/shortcuts/index.ts'
import { toast } from '../../core/toast/index.ts'
import {
  Button,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  ShortcutHint,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
} from '../../core/ui/index.ts'
import { AgentLogo } from '../../settings/agent-catalog/index.ts'
import { offeredApps, type OfferedApp } from './offered-apps.ts'

/** Programs are seldom installed while the window is open. */
const APPS_STALE_MS = 5 * 60_000

function useOpenInApps(isRemote: boolean): OfferedApp[] {
  const { data: platform = 'darwin' } = useQuery({
    queryKey: ['platform'],
    queryFn: () => rpc.app.getPlatform(),
    staleTime: Infinity,
  })
  const { data: availability, isPending } = useQuery({
    queryKey: ['installedApps'],
    queryFn: () => rpc.app.checkInstalledApps(),
    staleTime: APPS_STALE_MS,
  })
  const { value: settings } = useAppSettingsKey('openIn')
  return offeredApps({ platform, availability: isPending ? undefined : (availability ?? {}), settings, isRemote })
}

interface OpenInMenuProps {
  /** The folder to open. */
  path: string
  /** The SSH host that the folder is on. */
  sshConnectionId?: string
  className?: string
}

/** Opens a folder in another program. The button uses the chosen program, and the menu changes the choice. */
export function OpenInMenu({ path, sshConnectionId, className }: OpenInMenuProps) {
  const isRemote = sshConnectionId !== undefined
  const apps = useOpenInApps(isRemote)
  const { update } = useAppSettingsKey('openIn')
  const app = apps[0]
  const isReady = app?.isReady === true

  const open = async () => {
    if (!app) return
    const answer = await rpc.app
      .openIn({ app: app.id, path, isRemote, sshConnectionId })
      .catch((error: unknown) => ({ success: false, error: String(error) }) as const)
    if (answer.success) return
    const description = answer.error || 'Application not available.'
    toast({ title: `Open in ${app.label} failed`, description, variant: 'destructive' })
  }
  // Like all shortcuts for what is shown, it does nothing behind a dialog.
  useShortcut('openInEditor', () => void (modalStore.isOpen || open()), { enabled: isReady })

  return (
    <div className={cn('flex', className)}>
      <Tooltip>
        <TooltipTrigger
          render={
            <Button
              variant="outline"
              size="sm"
              className="min-w-0 flex-1 rounded-r-none"
              disabled={!isReady}
              onClick={() => void open()}
            >
              {app && <AppIcon app={app} />}
              <span className="truncate">{app ? `Open in ${app.label}` : 'Open'}</span>
            </Button>
          }
        />
        <TooltipContent side="bottom">
          Open in {app?.label ?? 'editor'}
          <ShortcutHint settingsKey="openInEditor" />
        </TooltipContent>
      </Tooltip>
      <DropdownMenu>
        <DropdownMenuTrigger
          aria-label="Open in options"
          title="Select open in app"
          className="-ml-px rounded-l-none px-1.5"
          render={<Button variant="outline" size="sm" />}
        >
          <ChevronDown />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" sideOffset={6}>
          <DropdownMenuRadioGroup value={app?.id} onValueChange={(id: OfferedApp['id']) => update({ default: id })}>
            {apps.map(each => (
              <DropdownMenuRadioItem key={each.id} value={each.id} disabled={!each.isReady} closeOnClick>
                <AppIcon app={each} />
                {each.label}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

function AppIcon({ app: { iconPath, invertInDark } }: { app: OfferedApp }) {
  const logo = getIconUrl(iconPath)
  if (!logo) return null
  return <AgentLogo logo={logo} alt="" isSvg={false} invertInDark={invertInDark} className="size-3.5" />
}
