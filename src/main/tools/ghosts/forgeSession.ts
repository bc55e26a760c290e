/*
 * Decides whether a session may make or install plug-ins, by what holds at the moment of asking.
 * The folder check reads the session's row and its rights anew at each call and answers a refusal
 * as a value. The install check throws instead: it remembers the turn it began in and runs the
 * folder check again within `assertCurrent`, so a step after a long question still notices a new
 * turn or a plan mode switched on meanwhile.
 */
import type { HostText } from '../../foundation/types'
import type { ForgeInstallTask } from '../../ghosts/types'
import { type ConsentDeps, refuse, type ToolCaller } from '../framework'
import { createTaskInstallConsentPrompt } from './installConsent'

type ForgeSession =
  | { readonly ok: true; readonly workingDir: string }
  | { readonly ok: false; readonly errorCode: 'WORKDIR_NOT_LOCAL' | 'WORKDIR_READ_ONLY'; readonly message: string }

const refusal = (errorCode: 'WORKDIR_NOT_LOCAL' | 'WORKDIR_READ_ONLY', message: string): ForgeSession => ({
  ...{ ok: false, errorCode, message },
})

/** Plug-ins are made in a folder of this computer that the session may change. */
export async function getForgeSessionFsGate(
  { sessionId, workingDir }: ToolCaller,
  { captureOwner, rightsOf }: ConsentDeps,
): Promise<ForgeSession> {
  if (!sessionId) return refusal('WORKDIR_NOT_LOCAL', 'Forge requires an authoritative local session workdir')
  const session = await captureOwner().db.queryOne<{ host: string | null; planning: number }>(
    'SELECT remote_host_id AS host, plan_mode_enabled AS planning FROM sessions WHERE id = ?',
    [sessionId],
  )
  // A session without a row counts as remote, since nothing then shows that its folder is on this
  // computer.
  if (!session || session.host || !workingDir) {
    return refusal('WORKDIR_NOT_LOCAL', 'Forge cannot use a remote or unverified session workdir on the local host')
  }
  // Without rights on record the optional chain yields undefined, and `planning` alone decides: 0
  // passes, 1 refuses.
  if (session.planning || rightsOf(sessionId)?.reach === 'words') {
    const message = 'Forge is disabled while the current session workdir is read-only or in plan mode'
    return refusal('WORKDIR_READ_ONLY', message)
  }
  return { ok: true, workingDir }
}

/** An installation goes on only within the turn of the user's that has begun it. */
export async function captureInstall(
  caller: ToolCaller,
  signal: AbortSignal,
  consent: ConsentDeps,
  text: HostText,
): Promise<ForgeInstallTask> {
  const turnNow = () => (caller.sessionId ? consent.rightsOf(caller.sessionId) : undefined)
  // Read once, before anything is awaited; each later check compares with this turn.
  const begun = turnNow()
  const assertCurrent = async () => {
    const now = turnNow()
    // `now` has to exist first, or two absent turns would pass for the same one.
    const isSame = now && now.instanceId === begun?.instanceId && now.turn === begun.turn
    // What a plug-in may do is settled at the desk, not from a chat.
    const mayInstall = isSame && !signal.aborted && now.trust === 'own'
    // The database is read only after the checks that need no waiting have passed.
    if (mayInstall && (await getForgeSessionFsGate(caller, consent)).ok) return
    throw refuse('PERMISSION_DENIED', 'Plugin install requires a current writable task outside Plan mode')
  }
  // Fails before the caller holds a task at all.
  await assertCurrent()
  return { assertCurrent, prompt: createTaskInstallConsentPrompt(caller, signal, consent, text) }
}
