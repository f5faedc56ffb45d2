import { Globe, Plus, X } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect, useSyncExternalStore } from 'react'

import { cn, IconButton, scrollSideways } from '../../core/ui/index.ts'
import { panelDragStore } from '../../parts/layout/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { BROWSER_PLACE, browserRuntimeRegistry, hasPage, sanitizeUrl } from '../../stores/browser-views/index.ts'
import { makeTab, type BrowserTab, type TaskViewStore } from '../../stores/task-view/index.ts'
import { BrowserToolbar } from './browser-toolbar.tsx'

function openTab(taskView: TaskViewStore, url?: string): void {
  const tab = makeTab(url)
  taskView.setBrowserTabs([...taskView.browserTabs, tab])
  taskView.setActiveBrowserTabId(tab.id)
}

function closeTab(taskView: TaskViewStore, id: string): void {
  browserRuntimeRegistry.destroy(id)
  const left = taskView.browserTabs.filter(tab => tab.id !== id)
  taskView.setBrowserTabs(left)
  if (left.length === 0) openTab(taskView)
  else if (taskView.activeBrowserTabId === id) taskView.setActiveBrowserTabId(left.at(-1)!.id)
}

/** Shows web pages beside the task, such as those of its development servers. */
export const BrowserPanel = observer(() => {
  const { taskView, devServers } = useProvisionedTask()
  const { activeBrowserTabId: activeId, pendingBrowserUrl } = taskView
  const state = useSyncExternalStore(
    listener => browserRuntimeRegistry.onStateChange(activeId, listener),
    () => browserRuntimeRegistry.getState(activeId),
  )
  const { currentUrl, pageTitle, isLoading, error } = state
  const isDragging = useSyncExternalStore(panelDragStore.subscribe, panelDragStore.getSnapshot)

  useEffect(() => {
    const url = taskView.browserTabs.find(tab => tab.id === activeId)?.url ?? 'about:blank'
    browserRuntimeRegistry.attach(activeId, sanitizeUrl(url))
    return () => browserRuntimeRegistry.detach(activeId)
  }, [taskView, activeId])

  useEffect(() => {
    if (pageTitle === '' && currentUrl === 'about:blank') return
    const follow = (tab: BrowserTab) => ({ ...tab, title: pageTitle || tab.title, url: currentUrl || tab.url })
    taskView.setBrowserTabs(taskView.browserTabs.map(tab => (tab.id === activeId ? follow(tab) : tab)))
  }, [taskView, activeId, pageTitle, currentUrl])

  useEffect(() => {
    if (!pendingBrowserUrl) return
    taskView.clearPendingBrowserUrl()
    openTab(taskView, pendingBrowserUrl)
  }, [taskView, pendingBrowserUrl])

  const isPageShown = hasPage(state)
  return (
    <div className="flex h-full flex-col">
      {/* Otherwise the embedded page would receive the pointer events of the drag. */}
      {isDragging && <style>{'[data-slot=browser-page] { pointer-events: none }'}</style>}
      <TabStrip />
      <BrowserToolbar
        state={state}
        devServerUrls={devServers.urls}
        onNavigate={text => browserRuntimeRegistry.navigate(activeId, sanitizeUrl(text))}
        onGoBack={() => browserRuntimeRegistry.goBack(activeId)}
        onGoForward={() => browserRuntimeRegistry.goForward(activeId)}
        onReload={() => browserRuntimeRegistry.reload(activeId)}
        onOpenNewTab={url => openTab(taskView, url)}
      />
      <div className="relative min-h-0 flex-1 bg-background-1">
        <div style={{ anchorName: isPageShown ? BROWSER_PLACE : undefined }} className="absolute inset-0" />
        {!isPageShown && error === null && (
          <Notice label="Browser">
            {devServers.urls.length > 0
              ? 'Click a dev server URL above to open it'
              : 'Enter a URL above or start a dev server'}
          </Notice>
        )}
        {error !== null && !isLoading && <Notice label="Failed to load page">{error}</Notice>}
      </div>
    </div>
  )
})

function Notice({ label, children }: { label: string; children: string }) {
  return (
    <div role="status" className="absolute inset-0 flex flex-col items-center justify-center gap-1 p-6 text-center">
      <Globe aria-hidden className="mb-2 size-6 text-foreground-passive" />
      <p className="font-medium">{label}</p>
      <p className="text-small wrap-anywhere text-foreground-muted">{children}</p>
    </div>
  )
}

const TabStrip = observer(() => {
  const { taskView } = useProvisionedTask()
  return (
    <div className="flex h-9 shrink-0 items-center gap-0.5 overflow-x-auto border-b px-1" onWheel={scrollSideways}>
      {taskView.browserTabs.map(({ id, title, url }) => {
        const isActive = id === taskView.activeBrowserTabId
        return (
          <div
            key={id}
            className={cn(
              'group/tab flex h-7 shrink-0 items-center rounded-control text-small text-foreground-muted hover:bg-hover',
              isActive && 'bg-selected text-foreground hover:bg-selected',
            )}
          >
            <button
              type="button"
              aria-current={isActive}
              className="flex h-full items-center gap-1.5 rounded-control pl-2 focus-visible:-outline-offset-2"
              onClick={() => taskView.setActiveBrowserTabId(id)}
            >
              <Globe aria-hidden className="size-3 shrink-0" />
              <span className="max-w-40 truncate">{title || (url === 'about:blank' ? 'New Tab' : url)}</span>
            </button>
            <span className="opacity-0 group-focus-within/tab:opacity-100 group-hover/tab:opacity-100 finger:opacity-100">
              <IconButton label="Close tab" size="icon-xs" onClick={() => closeTab(taskView, id)}>
                <X />
              </IconButton>
            </span>
          </div>
        )
      })}
      <IconButton label="New tab" size="icon-xs" onClick={() => openTab(taskView)}>
        <Plus />
      </IconButton>
    </div>
  )
})
