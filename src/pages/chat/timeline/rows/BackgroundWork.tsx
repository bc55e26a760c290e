import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import { Square } from 'lucide-react'
import { useState } from 'react'
import { sessionStore, useSession } from '../../../stores/sessions'
import { describeFailure, useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { notices } from '../../../ui/notices'
import { Spinner } from '../../../ui/Spinner'
import styles from './working.module.css'

/** What goes on after the turn, each with a way to end it. */
export function BackgroundWork({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const tasks = useSession(sessionId, (state) => state.tasks)
  return (
    <ul className={styles.tasks} aria-label={t('chat.background.label')}>
      {Object.values(tasks).map((task) => (
        <Task key={task.taskId} sessionId={sessionId} task={task} />
      ))}
    </ul>
  )
}

function Task({ sessionId, task }: { readonly sessionId: string; readonly task: AgentTaskUpdate }) {
  const t = useText()
  const [isStopping, setStopping] = useState(false)
  const title = task.title ?? task.description ?? t('chat.background.untitled')
  const stop = async () => {
    setStopping(true)
    try {
      // The line leaves when the agent says that the work has ended.
      await sessionStore.stopTask(sessionId, task.taskId)
    } catch (failure) {
      setStopping(false)
      notices.error(describeFailure(failure))
    }
  }
  return (
    <li className={styles.working}>
      <span className={styles.label}>
        <Spinner size={13} />
        <span title={title}>{t('chat.background.task', { title })}</span>
      </span>
      <IconButton
        label={t('chat.background.stop', { title })}
        tooltipSide="top"
        icon={<Square size={10} fill="currentColor" />}
        disabled={isStopping}
        onClick={() => void stop()}
      />
    </li>
  )
}
