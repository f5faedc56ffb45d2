import { Minus } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { EmptyState } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { VirtualizedChangesList } from '../changed-files/index.ts'
import { CommitCard } from '../commit-card/index.ts'
import { SectionBody, SectionHeader } from '../section-header/index.ts'
import { ActionCard, FilesButton } from './action-card.tsx'
import { useFileList } from './use-file-list.ts'

/** The staged changes, which the next commit will contain. */
export const StagedSection = observer(() => {
  const { workspace, taskView } = useProvisionedTask()
  const { git } = workspace
  const { changesView } = taskView.diffView
  const { stagedSelection: selection } = changesView
  const list = useFileList('staged')
  const changes = git.stagedFileChanges

  const unstageSelected = () => {
    // The git store shows errors and undoes the change.
    git.unstageFiles([...selection]).catch(() => {})
    changesView.clearStagedSelection()
  }
  return (
    <section aria-label="Staged" className="@container-size flex h-full flex-col">
      <SectionHeader
        label="Staged"
        count={changes.length}
        selectionState={changesView.stagedSelectionState}
        onToggleAll={() => changesView.toggleAllStaged()}
        collapsed={!changesView.expandedSections.staged}
        onToggleCollapsed={() => changesView.toggleExpanded('staged')}
      />
      {changesView.expandedSections.staged && (
        <SectionBody>
          {changes.length === 0 ? (
            <EmptyState
              label="Nothing staged"
              description={
                git.isEmptyMerge
                  ? 'The merge changes no files here. Commit it to finish it.'
                  : 'Stage files above to include them in a commit.'
              }
            />
          ) : (
            <>
              {selection.size > 0 && (
                <ActionCard selectedCount={selection.size}>
                  <FilesButton
                    icon={Minus}
                    label="Unstage"
                    tooltip="Unstage selected files"
                    onClick={unstageSelected}
                  />
                </ActionCard>
              )}
              <VirtualizedChangesList
                label="Staged files"
                className="min-h-8 flex-1"
                changes={changes}
                isSelected={path => selection.has(path)}
                onToggleSelect={path => changesView.toggleStagedItem(path)}
                {...list}
              />
            </>
          )}
          {changesView.formSection === 'staged' && <CommitCard section="staged" />}
        </SectionBody>
      )}
    </section>
  )
})
