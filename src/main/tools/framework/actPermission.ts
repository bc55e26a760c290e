import { randomUUID } from 'node:crypto'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { NoteReviewed, ReviewPermission } from '../../agents/types'
import { type ConsentDeps, createToolConsent } from './consent'
import type { ToolCaller } from './types'

export interface ActPermissionDeps<Deed extends string> {
  readonly consent: ConsentDeps
  /** Who judges in the user's place, in the mode for it. */
  readonly review: ReviewPermission
  readonly note: NoteReviewed
  /** What can be done, from the least to the most. "Always" counts for each alone. */
  readonly deeds: readonly [Deed, ...Deed[]]
}

export interface WantedDeeds<Deed extends string> {
  readonly deeds: readonly Deed[]
  /** As people read it. */
  readonly input: Readonly<Record<string, unknown>>
}

/** Nothing when the session may do it; else why not. */
export type AskToAct<Deed extends string> = (
  caller: ToolCaller,
  wanted: WantedDeeds<Deed>,
  signal: AbortSignal,
) => Promise<string | undefined>

const REFUSED = 'The user refused this.'

/** What acts on something outside of the project follows the session's rights, as commands do. */
export function createActPermission<Deed extends string>(deps: ActPermissionDeps<Deed>): AskToAct<Deed> {
  const { review, note, deeds: known } = deps
  const consent = createToolConsent(deps.consent)
  const allowed = new Set<string>()

  return async (caller, { deeds, input }, signal) => {
    const { sessionId = '', agentKind, workingDir } = caller
    const { mode = '', isPlanning } = await consent.rightsOf(caller)
    if (isPlanning) return 'While a plan is made, things are only looked at.'
    const { decides } = rulesOfMode(mode)
    const grants = deeds.map((deed) => `${sessionId} ${deed}`)
    // In a turn of somebody else nothing counts that the user has allowed before.
    const isOwn = (deps.consent.rightsOf(sessionId)?.trust ?? 'own') === 'own'
    if (decides === 'nobody' || (isOwn && grants.every((grant) => allowed.has(grant)))) return undefined

    // One question for all of it, named after what goes furthest.
    const toolName = known.findLast((deed) => deeds.includes(deed)) ?? known[0]
    const request = { requestId: randomUUID(), toolName, input }
    const rules = deeds.map((deed) => ({ toolName: deed }))
    const rule = { type: 'addRules' as const, behavior: 'allow' as const, rules }
    const suggestions = [{ ...rule, destination: 'session' as const }]
    if (decides === 'user') {
      const answer = await consent.ask(caller, { toolName, input, suggestions }, signal)
      if (answer === 'always') for (const grant of grants) allowed.add(grant)
      return answer === 'refused' ? REFUSED : undefined
    }
    const places = { workingDir, writableDirs: [], extraDirs: [], cwd: null }
    const call = { sessionId, agentKind, ...places, isOwnTool: true, signal }
    const { verdict, ground, about, reason, always } = await review({ kind: 'permission', ...request }, call)
    const because = { ground, ...(reason && { reason }) }
    if (verdict !== 'ask') {
      note(sessionId, request, { behavior: verdict === 'allow' ? 'allow' : 'deny', ...because })
      return verdict === 'allow' ? undefined : (reason ?? REFUSED)
    }
    const metadata = { review: { ...because, ...(about && { about }) } }
    const offered = always ? [always.grant] : []
    const answer = await consent.ask(caller, { toolName, input, metadata, suggestions: offered }, signal)
    if (answer === 'always') always?.keep()
    return answer === 'refused' ? REFUSED : undefined
  }
}
