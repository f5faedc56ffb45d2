import type { FileChange } from '#shared/git.ts'

import { askForFocus } from '../../core/focus/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { uncommittedTarget } from '../../stores/diff-view/index.ts'
import { usePrefetchDiffModels } from '../changed-files/index.ts'

/** Returns the props with which a list of changes opens diffs. Must be called in an observer. */
export function useFileList(group: 'disk' | 'staged') {
  const task = useProvisionedTask()
  const { tabManager } = task.taskView
  const prefetch = usePrefetchDiffModels(task, group)
  const active = tabManager.activeDiffEntry
  return {
    activePath: active?.diffGroup === group ? active.path : undefined,
    onSelectChange: ({ path, status }: FileChange, isByKey: boolean) => {
      tabManager.openDiffPreview(uncommittedTarget(path, group), status)
      task.taskView.noteChosenTab()
      if (isByKey) askForFocus(`change in ${path}`)
    },
    onDoubleClickChange: ({ path, status }: FileChange) => {
      tabManager.openDiff(uncommittedTarget(path, group), status)
      askForFocus(`change in ${path}`)
    },
    onPrefetch: ({ path }: FileChange) => prefetch(path),
  }
}
