import { useState, type ReactNode } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { rpc } from '../../core/rpc/index.ts'
import { Button } from '../../core/ui/index.ts'
import { getProjectManagerStore } from '../../stores/app-state/index.ts'
import type { ProjectStore } from '../../stores/projects/index.ts'
import { parentOf, RemoteDirectorySelector } from '../pickers/index.ts'
import { askToEndWork } from '../task-actions/index.ts'

/**
 * Lets the person say where a project's folder is now. `button` begins that, and `details` has what is needed next and
 * what went wrong.
 */
export function useRelocation(project: ProjectStore): { button: ReactNode; details: ReactNode } {
  const { id, name, data } = project
  const connectionId = data?.type === 'ssh' ? (data.connectionId ?? undefined) : undefined
  /** The new path on an SSH host, while the person looks for it. */
  const [remotePath, setRemotePath] = useState<string>()
  const [isMoving, setMoving] = useState(false)
  const [failure, setFailure] = useState<string>()

  async function attempt(work: () => Promise<void>): Promise<void> {
    setFailure(undefined)
    setMoving(true)
    try {
      await work()
    } catch (error) {
      setFailure(errorMessage(error))
    }
    setMoving(false)
  }
  const relocate = (findPath: () => Promise<string | null>) =>
    attempt(async () => {
      const path = await findPath()
      if (!path) return
      // The project may still be open, with agents in worktrees that have not moved. Otherwise nothing is ended.
      const tasks = project.mountedProject?.taskManager.tasks.keys() ?? []
      await askToEndWork(tasks, { title: 'Relocate project', confirmLabel: 'Relocate' }, () =>
        attempt(() => getProjectManagerStore().relocateProject(id, path)),
      )
    })
  const choose = () => {
    if (data?.type === 'ssh') {
      setRemotePath(parentOf(data.path))
      return
    }
    const message = `Select the folder to which "${name}" was moved`
    void relocate(() => rpc.app.openSelectDirectoryDialog({ title: 'Relocate project', message }))
  }

  return {
    button: remotePath === undefined && (
      <Button variant="link" disabled={isMoving} onClick={choose}>
        {isMoving ? 'Relocating…' : 'Relocate'}
      </Button>
    ),
    details: (
      <>
        {remotePath !== undefined && (
          <div className="flex w-96 max-w-full gap-2 text-left *:first:flex-1">
            <RemoteDirectorySelector
              aria-label="New directory"
              connectionId={connectionId}
              value={remotePath}
              onChange={setRemotePath}
            />
            <Button disabled={isMoving || !remotePath} onClick={() => void relocate(async () => remotePath)}>
              Relocate
            </Button>
          </div>
        )}
        {failure && (
          <p role="alert" className="text-small wrap-anywhere text-destructive">
            {failure}
          </p>
        )}
      </>
    ),
  }
}
