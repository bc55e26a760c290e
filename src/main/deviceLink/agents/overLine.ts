import { type AgentRunAnswer, deviceAgentChannels } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { DeviceLinkClient, PeerKey } from '../types'
import type { AskRuns, RunMethod } from './line/types'

const TOO_OLD = '[REMOTE_AGENT_PEER_TOO_OLD] Marnu on the other computer is too old to run agents for this computer.'

/** By which requests a kind of run is asked for, and what to say where the other computer knows none of them. */
export interface RunChannels {
  readonly channels: { readonly [method in RunMethod]?: { readonly name: string } }
  readonly tooOld: string
}

const AGENTS: RunChannels = { channels: deviceAgentChannels.deviceAgents, tooOld: TOO_OLD }

/** The requests of runs as they go over the line to a device whose link is open, or opens again after a cut. */
export function runsOver(
  client: Pick<DeviceLinkClient, 'invoke'>,
  device: PeerKey,
  { channels, tooOld }: RunChannels = AGENTS,
): AskRuns {
  return async (method, request, { timeoutMs, isUrgent = false }) => {
    const channel = channels[method]?.name ?? ''
    const answer = await client.invoke(device, { channel, args: [request], isUrgent }, timeoutMs)
    if (!answer.ok) {
      const { code, message } = answer.error
      throw Object.assign(new Error(code === 'CHANNEL_NOT_ALLOWED' ? tooOld : message), { code })
    }
    const { ok, result, code, message } = recordOf(answer.result)
    if (ok === true) return result
    throw Object.assign(new Error(String(message)), { code })
  }
}

/** The other end of `runsOver`. */
export async function tellRunAnswer(answer: Promise<unknown>): Promise<AgentRunAnswer> {
  try {
    return { ok: true, result: await answer }
  } catch (error) {
    const code = errorCode(error)
    if (!code?.startsWith('REMOTE_AGENT_')) throw error
    return { ok: false, code, message: errorText(error) }
  }
}
