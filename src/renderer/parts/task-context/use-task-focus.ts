import { useAskedFocus } from '../../core/focus/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import type { TaskRegion } from '../../stores/task-view/index.ts'
import { useProvisionedTask } from './provisioned-task-context.tsx'

/**
 * Calls `focus` when the person goes to a region of the task's screen, or when its content has loaded after that.
 * `content` names what the region shows, and is undefined until it has loaded. `type` gets what the person has typed for
 * the drawer until then.
 */
export function useTaskFocus(
  region: TaskRegion,
  content: string | undefined,
  focus: () => void,
  type?: (text: string) => unknown,
): void {
  const { taskId, taskView } = useProvisionedTask()
  const visit = () => {
    // When a hidden part is shown again, this runs before it is rendered with the current state.
    if (taskView.focusedRegion === region && navigation.shownTask?.taskId === taskId) focus()
  }
  useAskedFocus('task', content, visit, type)
}
