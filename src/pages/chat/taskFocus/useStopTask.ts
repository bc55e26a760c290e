import { useState } from 'react'
import { sessionStore } from '../../stores/sessions'
import { describeFailure } from '../../texts'
import { notices } from '../../ui/notices'

/** Ends a task of the agent. Its views leave when the agent says that the work has ended. */
export function useStopTask(sessionId: string, taskId: string) {
  const [isStopping, setStopping] = useState(false)
  const stop = () => {
    setStopping(true)
    sessionStore.stopTask(sessionId, taskId).catch((failure: unknown) => {
      setStopping(false)
      notices.error(describeFailure(failure))
    })
  }
  return { isStopping, stop }
}
