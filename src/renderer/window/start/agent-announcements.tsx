import { useEffect, useState } from 'react'

import type { AgentCall } from '#shared/agent-state.ts'
import { agentEventChannel } from '#shared/events.ts'

import { events } from '../../core/rpc/index.ts'
import { SPOKEN_STATUS } from '../../projects/task-marks/index.ts'
import { getRegisteredTaskData } from '../../stores/app-state/index.ts'

const SPOKEN_CALL: Record<AgentCall, string> = {
  needs_attention: SPOKEN_STATUS['awaiting-input'],
  task_complete: SPOKEN_STATUS.completed,
}

/** Lets screen readers say when an agent asks for something or is done. */
export function AgentAnnouncements() {
  const [last, setLast] = useState({ text: '', count: 0 })
  useEffect(
    () =>
      events.on(agentEventChannel, ({ event, call }) => {
        const name = call && getRegisteredTaskData(event.projectId, event.taskId)?.name
        if (name) setLast(({ count }) => ({ text: `${name}, ${SPOKEN_CALL[call]}`, count: count + 1 }))
      }),
    [],
  )
  return (
    <p role="status" className="sr-only">
      {/* A new element, since an unchanged text would not be said again. */}
      <span key={last.count}>{last.text}</span>
    </p>
  )
}
