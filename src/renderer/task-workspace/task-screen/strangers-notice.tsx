import { Play } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import { nameSome } from '#shared/name-some.ts'

import { toast, toastFailure } from '../../core/toast/index.ts'
import { Button, NoticeLine, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'

/** Shown for a stranger's pull request until the person allows the project's commands there. */
export const StrangersNotice = observer(() => {
  const { taskId, workspace, conversations } = useProvisionedTask()
  const [isRunning, setIsRunning] = useState(false)
  if (!workspace.isHeldBack) return null
  const run = async () => {
    setIsRunning(true)
    try {
      const leftOut = await workspace.allowCommands(taskId)
      for (const conversation of conversations.conversations.values()) {
        if (conversation.state.isHeldBack) conversation.connect()
      }
      if (leftOut.length === 0) return
      const description = `Here git would put them into the next commit: ${nameSome(leftOut)}`
      toast({ title: 'Not all private files were copied', description, variant: 'destructive', isLasting: true })
    } catch (error) {
      toastFailure('Failed to set up the pull request', error)
    } finally {
      setIsRunning(false)
    }
  }
  return (
    <NoticeLine>
      <span>
        A stranger wrote this. Only agents that ask first start by themselves, and your private files are not copied.
      </span>
      <Tooltip>
        <TooltipTrigger
          render={
            <Button variant="outline" size="xs" className="ml-auto" disabled={isRunning} onClick={() => void run()} />
          }
        >
          <Play />
          {isRunning ? 'Running…' : 'Run'}
        </TooltipTrigger>
        <TooltipContent>
          Copy the project’s private files here, run its setup script, and let agents start as usual
        </TooltipContent>
      </Tooltip>
    </NoticeLine>
  )
})
