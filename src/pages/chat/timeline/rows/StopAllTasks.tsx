/*
 * Offers one button that asks the session store to stop all the given tasks at once and stays busy
 * until each request has settled.
 */
import { useState } from 'react'
import { sessionStore } from '../../../stores/sessions'
import { describeFailure, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { notices } from '../../../ui/notices'

interface StopAllTasksProps {
  readonly sessionId: string
  readonly taskIds: readonly string[]
}

/** Ends everything that goes on in the background, for whoever has lost sight of it. */
export function StopAllTasks({ sessionId, taskIds }: StopAllTasksProps) {
  const t = useText()
  const [isStopping, setStopping] = useState(false)
  const stop = async () => {
    setStopping(true)
    // allSettled never rejects, so one failed stop neither hides the others nor leaves the button
    // busy.
    const results = await Promise.allSettled(taskIds.map((taskId) => sessionStore.stopTask(sessionId, taskId)))
    // However many stops fail, one notice appears, for the first in the order of taskIds.
    const failed = results.find((result) => result.status === 'rejected')
    if (failed) notices.error(describeFailure(failed.reason))
    setStopping(false)
  }
  return (
    <Button size="small" variant="quiet" busy={isStopping} onClick={() => void stop()}>
      {t('chat.background.stopAll')}
    </Button>
  )
}
