/*
 * Validates a settings patch for a session and carries it out, first in the running agent if there
 * is one, then in the `sessions` row. Changes wait in a queue by session id, and each one reads
 * the row, applies to the agent what differs from it, updates the columns, pushes the patch and
 * reads the row again for its answer. An error from the agent's side leaves the row as it was.
 * Throughout, an undefined field means "not mentioned", while null is a value that clears.
 */
import { type SessionSettingsPatch, sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { LiveSession, SessionHost } from '../../engine'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import { selectSession } from '../rows/sessionQueries'
import { changeLiveAgent } from './changeLiveAgent'
import type { LiveSide } from './sessionStatus'

export function parseSettingsPatch(value: unknown): SessionSettingsPatch {
  const given = requireObject(value, 'patch')
  const text = (name: string) => requireString(given[name], name, { maxLength: 512 })
  // Null and the empty string both come out as null, so `{ effort: '' }` and `{ effort: null }`
  // are the same request.
  const textOrNull = (name: string) => (given[name] === null || given[name] === '' ? null : text(name))
  const flag = (name: string) => requireBoolean(given[name], name)
  return {
    ...(given.model !== undefined && { model: text('model') }),
    ...(given.providerId !== undefined && { providerId: textOrNull('providerId') }),
    ...(given.effort !== undefined && { effort: textOrNull('effort') }),
    ...(given.permissionMode !== undefined && { permissionMode: text('permissionMode') }),
    ...(given.fastMode !== undefined && { fastMode: flag('fastMode') }),
    ...(given.planMode !== undefined && { planMode: flag('planMode') }),
  }
}

export type ChangeSettings = (sessionId: string, patch: SessionSettingsPatch) => Promise<SessionRow>

/** For everybody who changes settings: what was chosen last holds. */
export function createSettingsChange(captureOwner: CaptureOwner, live: () => LiveSide | undefined): ChangeSettings {
  const inOrder = createKeyedQueue()
  return (sessionId, patch) => {
    // Captured at the call, not when the queue gets to it, so a change that has waited still goes
    // to the owner it was made for. `live()` is asked only when the job runs.
    const owner = captureOwner()
    return inOrder(sessionId, async () => {
      const changed = await changeSessionSettings(owner, live()?.host, sessionId, patch)
      // Reached only after the change went through, since a failure above throws past it.
      if (patch.model ?? patch.providerId) live()?.coordinator.noteModelChosen(sessionId)
      return changed
    })
  }
}

/** In the live agent first, so that a refused change is not stored either. */
async function changeSessionSettings(
  owner: OwnerWork,
  host: SessionHost | undefined,
  sessionId: string,
  patch: SessionSettingsPatch,
): Promise<SessionRow> {
  const live = await host?.findUsableSession(sessionId)
  // Read before the agent is touched: it is what the patch is compared with, and an unknown
  // session fails here with nothing changed.
  const before = await requireSession(owner, sessionId)
  const mustRestart = host && live ? await applyToLiveSession(host, live, before, patch) : false
  const { model, providerId, effort, permissionMode, fastMode, planMode } = patch
  const columns = {
    model,
    provider_id: providerId,
    effort: effort === null ? '' : effort,
    permission_mode: permissionMode,
    fast_mode: fastMode === undefined ? undefined : Number(fastMode),
    plan_mode_enabled: planMode === undefined ? undefined : Number(planMode),
  }
  // Only undefined drops out: a `providerId` of null stays and clears the column. `{ model: 'a',
  // fastMode: false }` gives `model = ?, fast_mode = ?` with 'a' and 0, followed by the session
  // id.
  const changed = Object.entries(columns).filter(([, value]) => value !== undefined)
  if (changed.length) {
    const assignments = changed.map(([column]) => `${column} = ?`).join(', ')
    const values = changed.map(([, value]) => value)
    await owner.db.exec(`UPDATE sessions SET ${assignments} WHERE id = ?`, [...values, sessionId])
    owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch })
  }
  if (mustRestart) await host?.refreshWhenResting(sessionId)
  return requireSession(owner, sessionId)
}

/** True when the agent can't take the change while it lives. */
async function applyToLiveSession(
  host: SessionHost,
  live: LiveSession,
  before: SessionRow,
  patch: SessionSettingsPatch,
): Promise<boolean> {
  // `setModel` takes both values, so the one the patch lacks comes from the row. The defaults
  // replace undefined only, so a null provider still counts as a change from a named one.
  const { model = before.model, providerId = before.providerId, effort, permissionMode, planMode, fastMode } = patch
  const steps: (() => Promise<void>)[] = []
  if (model !== before.model || providerId !== before.providerId) steps.push(() => live.setModel(model, providerId))
  if (effort !== undefined && effort !== before.effort) steps.push(() => live.setEffort(effort))
  if (permissionMode !== undefined && permissionMode !== before.permissionMode) {
    steps.push(() => live.setPermissionMode(permissionMode))
  }
  if (planMode !== undefined && planMode !== before.planMode) steps.push(() => live.setPlanMode(planMode))
  if (fastMode !== undefined && fastMode !== before.fastMode) steps.push(() => live.setFastMode(fastMode))
  let mustRestart = false
  for (const step of steps) {
    const change = await changeLiveAgent(host, live, step)
    // With the agent gone there is nothing to restart, even if an earlier step asked for it. The
    // remaining steps are skipped, and the caller still stores the patch.
    if (change === 'ended') return false
    if (change === 'restart') mustRestart = true
  }
  return mustRestart
}

/** Agents read in these words that there is none, users by the code. */
export async function requireSession({ db }: OwnerWork, sessionId: string): Promise<SessionRow> {
  return (await selectSession(db, sessionId)) ?? throwIpcError('NOT_FOUND', 'Session 不存在')
}
