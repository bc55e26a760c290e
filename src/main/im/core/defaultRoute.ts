import { type AgentKind, parseAgentKind } from '@marnu/maker-shared/agentKinds'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'

/** Who answers in a session. */
export interface ChatRoute {
  /** As the session's row has it, or as the code does. */
  readonly agentKind: string
  readonly model: string | null
  readonly providerId: string | null
  readonly effort: string | null
}

/** What the settings gave a chat's session, and what was chosen in them then. */
export interface ImDefaultRouteRecord {
  readonly v: 1
  readonly fp: string
  readonly route: ChatRoute & { readonly agentKind: AgentKind }
}

export function routeRecord(choice: string, { agentKind, model, providerId, effort }: ChatRoute): string {
  return JSON.stringify({ v: 1, fp: choice, route: { agentKind, model, providerId, effort } })
}

export function routeRecordOf(text: string | null | undefined): ImDefaultRouteRecord | undefined {
  const { v, fp, route } = parseJsonRecord(text) ?? {}
  if (v !== 1 || typeof fp !== 'string' || !isRecord(route)) return undefined
  const agentKind = parseAgentKind(route.agentKind)
  if (!agentKind || typeof route.model !== 'string') return undefined
  const [providerId = null, effort = null] = [textOf(route.providerId), textOf(route.effort)]
  return { v, fp, route: { agentKind, model: route.model, providerId, effort } }
}

/** The settings say something else now, and nobody has chosen anything for the session itself. */
export function followsDefaults({ fp, route }: ImDefaultRouteRecord, current: ChatRoute, choice: string): boolean {
  return (
    fp !== choice &&
    parseAgentKind(current.agentKind) === route.agentKind &&
    (current.model ?? '') === route.model &&
    (current.providerId || null) === route.providerId &&
    (current.effort || null) === route.effort
  )
}
