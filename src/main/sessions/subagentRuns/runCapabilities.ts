import type { SubagentCapabilities } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { ObservedTask, ParentContext } from '@marnu/maker-shared/subagents'

const PARENT_CONTEXTS: readonly unknown[] = ['none', 'snapshot', 'live'] satisfies readonly ParentContext[]

export function parseCapabilities(text: string): SubagentCapabilities {
  const stored = parseJsonRecord(text) ?? {}
  const has = (name: Exclude<keyof SubagentCapabilities, 'parentContext'>) => stored[name] === true
  return {
    viewActivity: has('viewActivity'),
    viewReturnedResult: has('viewReturnedResult'),
    viewFullTranscript: has('viewFullTranscript'),
    resume: has('resume'),
    steer: has('steer'),
    stop: has('stop'),
    parentContext: isParentContext(stored.parentContext) ? stored.parentContext : 'unknown',
  }
}

/** A subagent of which pi itself has only a record to look into when something went wrong. */
const DIAGNOSTIC_TASK = 'pi_subagent_diagnostic'
const DIAGNOSTIC_CAPABILITIES: SubagentCapabilities = {
  ...parseCapabilities('{}'),
  viewActivity: true,
  viewReturnedResult: true,
}

/** What can be done with a run, from what was stored of it and the latest that its agent says. */
export function capabilitiesForUpdate(update: ObservedTask, stored: string | undefined): SubagentCapabilities {
  if (update.agentKind === 'pi' && update.taskType === DIAGNOSTIC_TASK) return { ...DIAGNOSTIC_CAPABILITIES }
  const before = stored === undefined ? initialCapabilities(update) : parseCapabilities(stored)
  const { subagentParentContext: parentContext } = update.subagentObservation ?? {}
  return isParentContext(parentContext) ? { ...before, parentContext } : before
}

const initialCapabilities = ({ parentToolUseId }: ObservedTask): SubagentCapabilities => ({
  viewActivity: true,
  viewReturnedResult: true,
  // Its messages are found by its call.
  viewFullTranscript: Boolean(parentToolUseId),
  resume: true,
  steer: false,
  stop: true,
  parentContext: 'unknown',
})

function isParentContext(value: unknown): value is ParentContext {
  return PARENT_CONTEXTS.includes(value)
}
