/*
 * Asks the host what a choice would remove and hands on only the answer that belongs to the
 * present choice.
 */
import type { SlimmingChoice, SlimmingScan } from '@marnu/maker-shared/channels'
import { useCallback, useMemo } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'

/** What would go by this choice; undefined while that is looked up. */
export function useSlimmingScan({ archiveAgeMonths, includeActiveTasks }: SlimmingChoice): {
  readonly scan: SlimmingScan | undefined
  readonly failure: string | undefined
} {
  // Callers pass a new object at each render; the memo keeps one object for as long as both values
  // stay the same.
  const choice = useMemo(() => ({ archiveAgeMonths, includeActiveTasks }), [archiveAgeMonths, includeActiveTasks])
  // The choice travels with its scan, so an answer to an earlier choice is recognised by identity
  // and shown as undefined instead.
  const ask = useCallback(async () => ({ choice, scan: await hostBridge.localDb.maintenance.scan(choice) }), [choice])
  const { answer, failure } = useHostAnswer(ask)
  return { scan: answer?.choice === choice ? answer.scan : undefined, failure }
}
