import {
  FolderPlus,
  Library,
  MessageCircle,
  PanelLeft,
  Settings,
  Sparkles,
  Workflow,
  type LucideIcon,
} from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect } from 'react'

import { MAKER_FIRST_NAME } from '../../core/maker/index.ts'
import { showModal } from '../../core/modal-host/index.ts'
import { modalRegistry } from '../../core/modals/index.ts'
import { navigation, type ViewId } from '../../core/navigation/index.ts'
import { useAriaShortcut, type ShortcutKey } from '../../core/shortcuts/index.ts'
import { Button, cn, IconButton, ShortcutHint } from '../../core/ui/index.ts'
import { preloadView } from '../../core/views/index.ts'
import { NavButtons, useWorkspaceLayoutContext } from '../../parts/layout/index.ts'
import { MakerPortrait } from '../../settings/help/index.ts'
import { updateStore } from '../../stores/updates/index.ts'
import { SidebarPinnedTaskList } from './pinned-task-list.tsx'
import { ProjectsGroupLabel } from './projects-group-label.tsx'
import { SidebarMenuButton } from './sidebar-parts.tsx'
import { SidebarVirtualList } from './sidebar-virtual-list.tsx'
import { useSidebarDrop } from './use-sidebar-drop.ts'

/** Load the screens after this time, even if agents keep the machine busy. */
const PRELOAD_PATIENCE_MS = 2000

/** Loads the code of the project and task screens in advance, so that they open at once. */
function usePreloadedScreens(): void {
  useEffect(() => {
    const preload = () => (['project', 'task'] as const).forEach(preloadView)
    const idle = requestIdleCallback(preload, { timeout: PRELOAD_PATIENCE_MS })
    return () => cancelIdleCallback(idle)
  }, [])
}

/** The sidebar with all projects and tasks. */
export function LeftSidebar() {
  usePreloadedScreens()
  const { isDragOver, ...dropTarget } = useSidebarDrop()
  return (
    <nav
      aria-label="Sidebar"
      className={cn('@container relative flex h-full flex-col bg-background', isDragOver && 'bg-accent-soft')}
      {...dropTarget}
    >
      {isDragOver && (
        <div className="pointer-events-none absolute inset-0 z-20 flex flex-col items-center justify-center gap-2 bg-background/80 font-medium text-accent inset-ring-2 inset-ring-accent">
          <FolderPlus className="size-6" />
          Drop to add project
        </div>
      )}
      <SidebarSpace />
      <SidebarMenu />
      <div className="flex min-h-0 flex-1 flex-col overflow-hidden">
        <SidebarPinnedTaskList />
        <ProjectsGroupLabel />
        <SidebarVirtualList />
      </div>
      <SidebarFooter />
      <MakerEntry />
    </nav>
  )
}

function SidebarSpace() {
  const { isLeftOpen, setCollapsed } = useWorkspaceLayoutContext()
  return (
    <div className="flex h-10 shrink-0 items-center justify-end px-2 [app-region:drag]">
      <NavButtons />
      <IconButton
        label="Toggle left sidebar"
        shortcut="toggleLeftSidebar"
        aria-pressed={isLeftOpen}
        className="[app-region:no-drag]"
        // The keyboard stays where it is, since the button goes with the sidebar.
        onMouseDown={event => event.preventDefault()}
        onClick={() => setCollapsed('left', isLeftOpen)}
      >
        <PanelLeft />
      </IconButton>
    </div>
  )
}

function SidebarMenu() {
  return (
    <div className="shrink-0 px-2">
      <MenuEntry
        icon={FolderPlus}
        label="Add Project"
        shortcut="newProject"
        onClick={() => showModal('addProjectModal', {})}
      />
      <ViewEntry icon={Workflow} label="Automations" view="automations" />
      <ViewEntry icon={Library} label="Library" view="library" isAlso={['skills', 'mcp']} />
      <ViewEntry icon={Settings} label="Settings" view="settings" shortcut="settings" />
    </div>
  )
}

interface MenuEntryProps {
  icon: LucideIcon
  label: string
  shortcut?: ShortcutKey
  isActive?: boolean
  onClick: () => void
}

function MenuEntry({ icon: Icon, label, shortcut, ...button }: MenuEntryProps) {
  const keys = useAriaShortcut(shortcut)
  return (
    <SidebarMenuButton aria-label={label} aria-keyshortcuts={keys} className="group/entry" {...button}>
      <Icon />
      <span className="min-w-0 flex-1 truncate text-left">{label}</span>
      {shortcut && (
        <ShortcutHint
          settingsKey={shortcut}
          className="hidden opacity-0 transition-opacity group-hover/entry:opacity-100 @min-[232px]:inline-flex"
        />
      )}
    </SidebarMenuButton>
  )
}

interface ViewEntryProps extends Omit<MenuEntryProps, 'isActive' | 'onClick'> {
  view: 'automations' | 'library' | 'settings'
  /** Other views for which the entry is shown as active. */
  isAlso?: ViewId[]
}

/** A menu entry for a view. */
const ViewEntry = observer(({ view, isAlso = [], ...entry }: ViewEntryProps) => {
  const isActive = [view, ...isAlso].includes(navigation.currentViewId)
  return <MenuEntry isActive={isActive} onClick={() => navigation.navigate(view)} {...entry} />
})

/** Opens the dialog with which people ask the maker for help. */
function MakerEntry() {
  if (!('consultingModal' in modalRegistry)) return null
  return (
    <div className="shrink-0 border-t px-2 py-1">
      <SidebarMenuButton onClick={() => showModal('consultingModal', {})}>
        <MakerPortrait className="-mx-1 size-6" />
        <span className="min-w-0 flex-1 text-left">
          <span className="block truncate text-small text-foreground">Work with {MAKER_FIRST_NAME}</span>
          <span className="block truncate text-caption text-foreground-passive">Need help implementing this?</span>
        </span>
        <Sparkles className="size-3.5! text-foreground-passive" />
      </SidebarMenuButton>
    </div>
  )
}

function SidebarFooter() {
  return (
    <footer className="flex h-10 shrink-0 items-center border-t px-2">
      {'feedbackModal' in modalRegistry && (
        <SidebarMenuButton className="w-auto min-w-0 pr-1" onClick={() => showModal('feedbackModal', {})}>
          <MessageCircle />
          <span className="truncate">Help & Feedback</span>
        </SidebarMenuButton>
      )}
      <UpdateSection />
    </footer>
  )
}

/** The version, or a way to the newer one. */
const UpdateSection = observer(() => {
  const { hasUpdate, currentVersion } = updateStore
  if (!hasUpdate) {
    if (!currentVersion) return null
    return <span className="ml-auto pr-2 text-caption text-foreground-passive lowercase">v{currentVersion}</span>
  }
  return (
    <Button variant="outline" size="xs" className="ml-auto" onClick={() => updateStore.show()}>
      Update
    </Button>
  )
})
