import type { AgentRunAnswer } from '@marnu/maker-shared/channels'
import { type Caller, requireLinkedDevice } from '../../foundation/router'
import type { PeerKey } from '../types'
import type { RunMethod } from './line/types'
import { tellRunAnswer } from './overLine'

interface RunHost {
  answer(device: PeerKey, method: RunMethod, request: unknown): Promise<unknown>
  endRunsOf(device: PeerKey): void
}

/** Answers the requests of other computers about what works here for them. It ends as soon as they are shut out. */
export function answerDevices(host: RunHost) {
  const watched = new WeakSet<AbortSignal>()
  return (method: RunMethod) =>
    async (caller: Caller, request: unknown): Promise<AgentRunAnswer> => {
      const { deviceId, shutOut } = requireLinkedDevice(caller)
      if (shutOut && !watched.has(shutOut)) {
        watched.add(shutOut)
        shutOut.addEventListener('abort', () => host.endRunsOf(deviceId), { once: true })
      }
      return tellRunAnswer(host.answer(deviceId, method, request))
    }
}
