import { Plus, Undo2 } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import type { FileChange } from '#shared/git.ts'
import { nameSome } from '#shared/name-some.ts'

import { askForFocus } from '../../core/focus/index.ts'
import { showModal } from '../../core/modal-host/index.ts'
import { EmptyState, withVisibleMarks } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { VirtualizedChangesList } from '../changed-files/index.ts'
import { CommitCard } from '../commit-card/index.ts'
import { SectionBody, SectionHeader } from '../section-header/index.ts'
import { ActionCard, FilesButton } from './action-card.tsx'
import { useFileList } from './use-file-list.ts'

/** The changes that are not staged. */
export const UnstagedSection = observer(() => {
  const { workspace, taskView } = useProvisionedTask()
  const { git } = workspace
  const { changesView } = taskView.diffView
  const { unstagedSelection: selection } = changesView
  const list = useFileList('disk')
  const changes = git.unstagedFileChanges
  const hasSelection = selection.size > 0
  // A folder with too many files to list is only staged or discarded when it is selected.
  const files = changes.filter(({ fileCount }) => fileCount === undefined)

  const stage = () => {
    if (changesView.hasJustLostSelection()) return
    const meant = hasSelection ? [...selection] : undefined
    changesView.clearUnstagedSelection()
    taskView.diffView.commit.stage(meant)
    askForFocus('commit-message')
  }
  // Only what the question names is discarded, since an agent may be writing other files meanwhile.
  const discard = () => {
    if (changesView.hasJustLostSelection()) return
    const meant = hasSelection ? changes.filter(({ path }) => selection.has(path)) : files
    showModal('confirmActionModal', {
      title: hasSelection ? 'Discard Files Changes' : 'Discard All Changes',
      description: describeDiscarding(meant),
      variant: 'destructive',
      onSuccess: () => {
        changesView.clearUnstagedSelection()
        git.discardFiles(meant.map(({ path }) => path)).catch(() => {})
      },
    })
  }

  return (
    <section aria-label="Changed" className="@container-size flex h-full flex-col">
      <SectionHeader
        label="Changed"
        count={changes.length}
        selectionState={changesView.unstagedSelectionState}
        onToggleAll={() => changesView.toggleAllUnstaged()}
        collapsed={!changesView.expandedSections.unstaged}
        onToggleCollapsed={() => changesView.toggleExpanded('unstaged')}
      />
      {changesView.expandedSections.unstaged && (
        <SectionBody>
          {changes.length === 0 ? (
            <EmptyState label="Working tree clean" description="No uncommitted file changes." />
          ) : (
            <>
              {/* The same buttons are used with and without a selection, so that they keep the focus. */}
              <ActionCard selectedCount={selection.size}>
                {(hasSelection || files.length > 0) && (
                  <>
                    <FilesButton
                      icon={Undo2}
                      label={hasSelection ? 'Discard' : 'Discard all'}
                      tooltip={hasSelection ? 'Discard selected files' : 'Discard all changes'}
                      isRisky
                      onClick={discard}
                    />
                    <FilesButton
                      icon={Plus}
                      label={hasSelection ? 'Stage' : 'Stage all'}
                      tooltip={hasSelection ? 'Stage selected files' : 'Stage all changes'}
                      onClick={stage}
                    />
                  </>
                )}
              </ActionCard>
              <VirtualizedChangesList
                label="Changed files"
                className="min-h-8 flex-1"
                changes={changes}
                isSelected={path => selection.has(path)}
                onToggleSelect={path => changesView.toggleUnstagedItem(path)}
                {...list}
              />
            </>
          )}
          {changesView.formSection === 'unstaged' && <CommitCard section="unstaged" />}
        </SectionBody>
      )}
    </section>
  )
})

/** More names would only fill the dialog. */
const MAX_NAMED = 10

function describeDiscarding(changes: FileChange[]): string {
  const count = changes.reduce((total, { fileCount = 1 }) => total + fileCount, 0)
  const names = nameSome(
    changes.map(({ path }) => path),
    MAX_NAMED,
  )
  const files = count === 1 ? 'this file' : `these ${count.toLocaleString('en')} files`
  return `Are you sure you want to discard the changes to ${files}? This can not be undone.\n\n${withVisibleMarks(names)}`
}
