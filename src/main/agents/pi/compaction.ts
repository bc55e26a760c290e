/*
 * Has a running pi compact its context, and tells a real failure from a case with nothing to do.
 * The turn is begun before connecting and finished on every way out, so a failed connection does
 * not leave it open. Settings are synced before the request is sent.
 */
import type { CompactionResult } from '../../engine/types'
import type { ProcessLink } from '../shared/processLink'
import type { AgentTurns } from '../shared/turns'
import type { OpenPi } from './connection'
import { readCompaction } from './events'
import type { PiPrompt } from './protocol'

const PI_COMPACT_TIMEOUT_MS = 10 * 60_000

export interface CompactionDeps {
  readonly turns: AgentTurns<PiPrompt>
  readonly link: ProcessLink<OpenPi>
  readonly syncSettings: () => Promise<void>
}

/** Lets pi sum up what was said. That is a turn of its own, which can be stopped. */
export async function compactContext(deps: CompactionDeps, instructions = ''): Promise<CompactionResult> {
  const { turns, link, syncSettings } = deps
  const turn = turns.begin()
  try {
    const { connection } = await link.connect()
    await syncSettings()
    // Set only after connecting and syncing: a failure in either leaves the turn untaken.
    turn.isTaken = true
    const customInstructions = instructions.trim()
    const response = await connection.rpc.request(
      { type: 'compact', ...(customInstructions && { customInstructions }) },
      { timeoutMs: PI_COMPACT_TIMEOUT_MS, refreshTimeoutOnEvent: true },
    )
    if (response.success) return readCompaction(response.data)
    const { error = 'unknown' } = response
    // A stopped turn and a context with too little in it both count as no operation. Any other
    // error is thrown, "unknown" if pi gave no text.
    if (turn.isCancelled || /nothing to compact|too small/i.test(error)) return { noop: true }
    throw new Error(`pi compact failed: ${error}`)
  } finally {
    // Whoever asked for it hears of a failure.
    turns.finish(turn)
  }
}
