import { nameOfShared, type ReceivedShare, shareIdOf } from '@marnu/maker-shared/channels/providerShares'
import { type DeviceLinkClient, type PeerKey, peerKeyOf } from '../../deviceLink/types'
import type { ModelAnswer } from '../../modelProxy/types'
import type { AnswerElsewhere, ElsewhereRequest } from '../types'
import { type DenialReason, denialIn, describeDenial } from './guestDenial'

type Line = Pick<DeviceLinkClient, 'invoke'>

/** A share, and the way to the computer that answers for it. */
export interface FoundShare {
  readonly share: ReceivedShare
  readonly region: { readonly reach: (computer: PeerKey) => Promise<Line> }
}

export interface AskOwnerOptions {
  /** Undefined for what isn't shared with the user; fails while nobody knows. */
  readonly find: (shareId: string) => Promise<FoundShare | undefined>
  /** Has the computer answer a request for a model of its own. */
  readonly ask: (line: Line, computer: PeerKey, request: ElsewhereRequest, signal?: AbortSignal) => Promise<ModelAnswer>
  /** The same, after another look: the owner may have decided something that isn't known here yet. */
  readonly findAnew: AskOwnerOptions['find']
}

export const hostOf = ({ shareId, hostDeviceId }: ReceivedShare): PeerKey =>
  peerKeyOf({ scope: 'providerShare', scopeId: shareId, role: 'host', deviceId: hostDeviceId })

/** Asks for a model of somebody else. Whatever fails says what the user can do about it. */
export function createAskOwner({ find, findAnew, ask }: AskOwnerOptions): AnswerElsewhere {
  async function explain(share: ReceivedShare, error: unknown): Promise<Error> {
    const now = await findAnew(share.shareId).catch(() => ({ share })) // nobody knows better at the moment
    const known: DenialReason | undefined = !now ? 'ended' : now.share.status === 'paused' ? 'paused' : undefined
    return new Error(describeDenial(nameOfShared(share), denialIn(error) ?? known), { cause: error })
  }

  async function* explained(share: ReceivedShare, { body }: ModelAnswer, signal?: AbortSignal): AsyncGenerator<Buffer> {
    try {
      yield* body
    } catch (error) {
      throw signal?.aborted ? error : await explain(share, error)
    }
  }

  return async (request, signal) => {
    const found = await find(shareIdOf(request.providerId) ?? '').catch((error) => {
      throw new Error(describeDenial(undefined, undefined), { cause: error })
    })
    if (!found) throw new Error(describeDenial(undefined, 'ended'))
    const { share, region } = found
    const computer = hostOf(share)
    try {
      // Also where it was paused when it was looked at last: its owner knows better.
      const line = await region.reach(computer)
      const answer = await ask(line, computer, { ...request, providerId: share.providerId }, signal)
      return { ...answer, body: explained(share, answer, signal) }
    } catch (error) {
      throw signal?.aborted ? error : await explain(share, error)
    }
  }
}
