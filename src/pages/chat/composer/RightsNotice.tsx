import { mayJoin, rightsOfMode } from '@marnu/maker-shared/authority'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useSession } from '../../stores/sessions'
import type { SessionState } from '../../stores/sessions/types'
import { useText } from '../../texts'
import { StopAllTasks } from '../timeline'
import styles from './WaitingInputs.module.css'

/** Why the agent asks although the user has chosen a mode in which it would not. */
export function RightsNotice({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const limit = useSession(sessionId, whyHeld)
  const tasks = useSession(sessionId, (state) => state.tasks)
  const providerId = useSession(sessionId, ({ row }) => row?.providerId)
  const { snapshot } = useProviderCatalog()
  if (!limit) return null
  const isOthersModel = snapshot?.providers.some(({ id, source }) => id === providerId && source === 'shared')
  const reason = limit === 'earlier' && isOthersModel ? 'model' : limit
  const taskIds = reason === 'earlier' ? Object.keys(tasks) : []
  return (
    <div className={styles.continuation}>
      <p role="status">{t(`composer.rights.${reason}`)}</p>
      {taskIds.length > 0 && <StopAllTasks sessionId={sessionId} taskIds={taskIds} />}
    </div>
  )
}

/** "earlier": what others have begun here still goes on beside the user's own turn. */
function whyHeld({ row, status, turnLimit }: SessionState): 'earlier' | 'others' | null {
  if (!row || !turnLimit || !status.isRunning) return null
  if (mayJoin(rightsOfMode(row.permissionMode), turnLimit.rights)) return null
  return turnLimit.isUsersOwn ? 'earlier' : 'others'
}
