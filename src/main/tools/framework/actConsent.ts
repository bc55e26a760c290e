import type { ToolConsent } from './consent'
import type { ToolCaller } from './types'

interface Act {
  readonly toolName: string
  /** What the user reads of it. */
  readonly input: Readonly<Record<string, unknown>>
  /** "Always" counts for this alone, such as a program. */
  readonly scope?: string
  /** Each time is another one, so nobody can allow it for good. */
  readonly isOnce?: boolean
}

/** Whether a tool may act outside of the app: as a command of the shell may, by the session's rights. */
export function createActConsent(consent: ToolConsent) {
  const allowed = new Set<string>()
  return async (
    caller: ToolCaller,
    { toolName, input, scope, isOnce = false }: Act,
    signal: AbortSignal,
  ): Promise<boolean> => {
    const { mode, isPlanning } = await consent.rightsOf(caller)
    if (isPlanning) return false
    const grant = JSON.stringify([caller.sessionId, toolName, scope])
    if (mode === 'bypassPermissions' || allowed.has(grant)) return true
    const rule = { toolName, ...(scope && { ruleContent: scope }) }
    const suggestions = [{ type: 'addRules', behavior: 'allow' as const, rules: [rule], destination: 'session' }]
    const answer = await consent.ask(caller, { toolName, input, ...(!isOnce && { suggestions }) }, signal)
    if (answer === 'always' && !isOnce) allowed.add(grant)
    return answer !== 'refused'
  }
}
