import type { AgentStartOptions } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/**
 * For a stored conversation whose record the agent has lost. The engine decides whether a new one may take its place, and
 * is asked once.
 */
export function createRecordClearing(
  { onInvalidResumeSession: clear }: Pick<AgentStartOptions, 'onInvalidResumeSession'>,
  log: Pick<Logger, 'warn'>,
): (agentSessionId: string) => Promise<boolean> {
  let wasAsked = false
  return async (agentSessionId) => {
    if (wasAsked || !clear) return false
    wasAsked = true
    try {
      if (await clear(agentSessionId)) return true
      log.warn('invalid resume CAS did not match; refusing to overwrite concurrent session id')
    } catch (error) {
      log.warn('invalid resume CAS failed', { error: errorText(error) })
    }
    return false
  }
}
