import { deviceAgentChannels } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import type { DeviceLinkClient, PeerKey } from '../types'
import type { AskRuns } from './line/types'

const TOO_OLD = '[REMOTE_AGENT_PEER_TOO_OLD] Marnu on the other computer is too old to run agents for this computer.'

/** The requests of agents as they go over the line to a device whose link is open, or opens again after a cut. */
export function runsOver(client: Pick<DeviceLinkClient, 'invoke'>, device: PeerKey): AskRuns {
  return async (method, request, { timeoutMs, isUrgent = false }) => {
    const { name: channel } = deviceAgentChannels.deviceAgents[method]
    const answer = await client.invoke(device, { channel, args: [request], isUrgent }, timeoutMs)
    if (!answer.ok) {
      const { code, message } = answer.error
      throw Object.assign(new Error(code === 'CHANNEL_NOT_ALLOWED' ? TOO_OLD : message), { code })
    }
    const { ok, result, code, message } = recordOf(answer.result)
    if (ok === true) return result
    throw Object.assign(new Error(String(message)), { code })
  }
}
