import { type ConsentDeps, createToolConsent, type ToolCaller } from '../framework'
import { refuse } from './refusal'

interface Purchase {
  readonly toolName: string
  /** All that goes to the service, as the user sees it. */
  readonly input: Readonly<Record<string, unknown>>
}

/** Asks before something is made that costs money, unless the session may do everything. */
export function createSpendingConsent(deps: ConsentDeps) {
  const { rightsOf, ask } = createToolConsent(deps)
  /** What isn't asked again, for a life of the session's process. */
  const granted = new Set<string>()
  return async (caller: ToolCaller, { toolName, input }: Purchase, signal: AbortSignal): Promise<void> => {
    const { mode, isPlanning } = await rightsOf(caller)
    if (isPlanning) throw refuse('PLANNING', 'You are planning: nothing is made before the user has approved the plan.')
    const grant = `${toolName} ${caller.sessionId} ${caller.sessionInstanceId}`
    if (mode === 'bypassPermissions' || granted.has(grant)) return
    const suggestions = [
      { type: 'addRules', rules: [{ toolName }], behavior: 'allow', destination: 'session' } as const,
    ]
    const answer = await ask(caller, { toolName, input, suggestions }, signal)
    if (answer === 'always') granted.add(grant)
    if (answer === 'refused') throw refuse('PERMISSION_DENIED', 'The user refused this.')
  }
}
