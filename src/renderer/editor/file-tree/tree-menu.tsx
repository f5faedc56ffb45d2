import { observer } from 'mobx-react-lite'

import { getAppById, getResolvedLabel } from '#shared/open-in-apps.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { PLATFORM } from '../../core/platform/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { ContextMenuItem, ContextMenuSeparator } from '../../core/ui/index.ts'
import type { FileNode } from '../../stores/files/index.ts'
import { openFileInBrowser } from '../../task-workspace/file-actions/index.ts'
import { folderOf, type FileTreeView } from './file-tree-view.ts'
import { outermost } from './tree-rows.ts'

const FILE_MANAGER = getResolvedLabel(getAppById('finder')!, PLATFORM)

function copyText(text: string): void {
  navigator.clipboard.writeText(text).catch((error: unknown) => toastFailure('Copy failed', error))
}

async function reveal(path: string): Promise<void> {
  const answer = await rpc.app.revealInFinder(path)
  if (!answer.success) toastFailure('Failed to show it', answer.error)
}

/** The menu for a row, for the selected rows or for the space below them. */
export const TreeMenu = observer(({ view }: { view: FileTreeView }) => {
  const node = view.menuNode
  if (!node) return <SpaceMenu view={view} />
  if (view.unsavedOnly.some(({ path }) => path === node.path)) {
    return (
      <>
        <ContextMenuItem onClick={() => view.open(node)}>Open</ContextMenuItem>
        <ContextMenuItem onClick={() => copyText(node.path)}>Copy Relative Path</ContextMenuItem>
        <ContextMenuSeparator />
        <ContextMenuItem variant="destructive" onClick={() => view.askToDiscard(node)}>
          Discard unsaved text
        </ContextMenuItem>
      </>
    )
  }
  const paths = view.pathsFor(node)
  return paths.length > 1 ? <SeveralMenu view={view} paths={paths} /> : <NodeMenu view={view} node={node} />
})

const SpaceMenu = observer(({ view }: { view: FileTreeView }) => (
  <>
    <ContextMenuItem onClick={() => view.startNewItem('file')}>New File</ContextMenuItem>
    <ContextMenuItem onClick={() => view.startNewItem('directory')}>New Folder</ContextMenuItem>
    {view.copiedPaths.length > 0 && <ContextMenuItem onClick={() => void view.paste(null)}>Paste</ContextMenuItem>}
    <ContextMenuSeparator />
    <ContextMenuItem onClick={() => copyText('.')}>Copy Path</ContextMenuItem>
  </>
))

interface SeveralMenuProps {
  view: FileTreeView
  paths: readonly string[]
}

function SeveralMenu({ view, paths }: SeveralMenuProps) {
  const what = `${paths.length} items`
  return (
    <>
      <ContextMenuItem onClick={() => view.copy(paths)}>Copy {what}</ContextMenuItem>
      <CopyToProject view={view} paths={paths} label={`Copy ${what} to project`} />
      <ContextMenuSeparator />
      <ContextMenuItem variant="destructive" onClick={() => view.askToDelete(paths)}>
        Delete {what}
      </ContextMenuItem>
    </>
  )
}

const NodeMenu = observer(({ view, node }: { view: FileTreeView; node: FileNode }) => {
  const { task } = view
  const { path, type } = node
  const isLocal = task.workspace.sshConnectionId === undefined
  const joined = `${task.path}/${path}`
  const fullPath = isLocal && PLATFORM === 'win32' ? joined.replaceAll('/', '\\') : joined
  return (
    <>
      <ContextMenuItem onClick={() => view.startNewItem('file', node)}>New File</ContextMenuItem>
      <ContextMenuItem onClick={() => view.startNewItem('directory', node)}>New Folder</ContextMenuItem>
      <ContextMenuSeparator />
      {isLocal && <ContextMenuItem onClick={() => void reveal(fullPath)}>Reveal in {FILE_MANAGER}</ContextMenuItem>}
      <ContextMenuItem onClick={() => view.setRenamingPath(path)}>Rename</ContextMenuItem>
      <ContextMenuItem onClick={() => view.copy([path])}>Copy</ContextMenuItem>
      {view.copiedPaths.length > 0 && (
        <ContextMenuItem onClick={() => void view.paste(folderOf(node))}>Paste</ContextMenuItem>
      )}
      <ContextMenuItem onClick={() => void view.duplicate(node)}>Duplicate</ContextMenuItem>
      <CopyToProject view={view} paths={[path]} label="Copy to project" />
      {isLocal && type === 'file' && (
        <ContextMenuItem onClick={() => void openFileInBrowser(task, path)}>Open in browser</ContextMenuItem>
      )}
      <ContextMenuSeparator />
      <ContextMenuItem onClick={() => copyText(fullPath)}>Copy Path</ContextMenuItem>
      <ContextMenuItem onClick={() => copyText(path)}>Copy Relative Path</ContextMenuItem>
      <ContextMenuSeparator />
      <ContextMenuItem variant="destructive" onClick={() => view.askToDelete([path])}>
        Delete
      </ContextMenuItem>
    </>
  )
})

/** Files on an SSH host can't be copied to a local project. */
function CopyToProject({ view, paths, label }: SeveralMenuProps & { label: string }) {
  const { projectId, workspaceId, workspace } = view.task
  if (workspace.sshConnectionId !== undefined) return null
  const open = () => showModal('copyToProjectModal', { sourcePaths: outermost(paths), projectId, workspaceId })
  return <ContextMenuItem onClick={open}>{label}</ContextMenuItem>
}
