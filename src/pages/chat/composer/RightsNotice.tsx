import { mayJoin, rightsOfMode } from '@marnu/maker-shared/authority'
import { type ProviderGroups, shareIdOf } from '@marnu/maker-shared/channels'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge, sessionPlaces } from '../../host'
import { useSession } from '../../stores/sessions'
import type { SessionState } from '../../stores/sessions/types'
import { useText } from '../../texts'
import { StopAllTasks } from '../timeline'
import styles from './WaitingInputs.module.css'

/** Why the agent asks although the user has chosen a mode in which it would not. */
export function RightsNotice({ sessionId }: { readonly sessionId: string }) {
  const limit = useSession(sessionId, whyHeld)
  return limit && <Reason sessionId={sessionId} limit={limit} />
}

function Reason({ sessionId, limit }: { readonly sessionId: string; readonly limit: 'earlier' | 'others' }) {
  const t = useText()
  const tasks = useSession(sessionId, (state) => state.tasks)
  const providerId = useSession(sessionId, ({ row }) => row?.providerId) ?? ''
  const { answer, failure } = useHostAnswer(
    sessionPlaces.deviceOf(sessionId) ? nothingKnown : askForGroups,
    hostBridge.providerGroup.onChanged,
  )
  if (!answer && !failure) return null
  // Somebody else's can also step in for one of the user's own.
  const providers = [providerId, ...(answer?.groups[providerId]?.members ?? [])]
  const isOthersModel = providers.some((id) => shareIdOf(id) !== undefined)
  const reason = limit === 'earlier' && isOthersModel ? 'model' : limit
  const taskIds = reason === 'earlier' ? Object.keys(tasks) : []
  return (
    <div className={styles.continuation}>
      <p role="status">{t(`composer.rights.${reason}`)}</p>
      {taskIds.length > 0 && <StopAllTasks sessionId={sessionId} taskIds={taskIds} />}
    </div>
  )
}

const askForGroups = async (): Promise<Pick<ProviderGroups, 'groups'>> =>
  hostBridge.providerGroup.command({ action: 'list' })
/** Another computer doesn't tell who steps in there. */
const nothingKnown: typeof askForGroups = async () => ({ groups: {} })

/** "earlier": what others have begun here still goes on beside the user's own turn. */
function whyHeld({ row, status, turnLimit }: SessionState): 'earlier' | 'others' | null {
  if (!row || !turnLimit || !status.isRunning) return null
  if (mayJoin(rightsOfMode(row.permissionMode), turnLimit.rights)) return null
  return turnLimit.isUsersOwn ? 'earlier' : 'others'
}
