import { deviceModelChannels } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import { isClosedByHost } from '../../deviceLink'
import {
  type DeviceLinkClient,
  type PeerKey,
  parseScopedPeer,
  type RemoteInvokeResult,
  type ScopedPeer,
} from '../../deviceLink/types'
import type { Clock } from '../../foundation/clock'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { MAX_GUESTS } from './limits'

/** By which a guest asks what there is. Everything else that a guest may ask are requests of models. */
export const OFFER_CHANNEL = 'provider-share:offered'

export type ModelMethod = keyof typeof deviceModelChannels.deviceModels

/** Requests of models that come over the line, whoever sends them. */
export interface ModelRequests {
  answer(peer: PeerKey, method: ModelMethod, request: unknown): Promise<unknown>
  /** They have no more answers here. */
  endRunsOf(peer: PeerKey): void
  dispose(): Promise<void>
}

export interface GuestLineOptions {
  readonly client: Pick<DeviceLinkClient, 'onFrame' | 'answerLinkOpen' | 'answerInvoke' | 'closeLink'>
  /** Throws for whoever may have nothing now. */
  readonly admit: (guest: ScopedPeer) => Promise<unknown>
  readonly models: Omit<ModelRequests, 'dispose'>
  readonly offer: (guest: ScopedPeer) => Promise<unknown>
  readonly clock: Clock
  readonly log: Logger
}

const METHODS = new Map(
  Object.entries(deviceModelChannels.deviceModels).map(([method, { name }]) => [name, method as ModelMethod] as const),
)
/** So that a guest hears why before the line is silent. */
const FAREWELL_MS = 10_000

/** Answers the guests of shared providers. They never get as far as the app's own requests. */
export function createGuestLine({ client, admit, models, offer, clock, log }: GuestLineOptions) {
  const guests = new Map<PeerKey, ScopedPeer>()

  async function settle(work: () => Promise<unknown>): Promise<RemoteInvokeResult> {
    try {
      return { ok: true, result: await work() }
    } catch (error) {
      return { ok: false, error: { code: errorCode(error) ?? 'INTERNAL', message: errorText(error) } }
    }
  }

  async function open(key: PeerKey, guest: ScopedPeer, id: string): Promise<void> {
    const answer = await settle(async () => {
      await admit(guest)
      if (guests.size >= MAX_GUESTS && !guests.has(key)) {
        throw Object.assign(new Error('too many guests are there'), { code: 'BACKPRESSURE' })
      }
      guests.set(key, guest)
      return null
    })
    if (!answer.ok) log.info('a guest was refused', { shareId: guest.scopeId, code: answer.error.code })
    client.answerLinkOpen(key, id, answer)
  }

  async function run(key: PeerKey, guest: ScopedPeer, request: unknown): Promise<unknown> {
    if (!guests.has(key)) throw Object.assign(new Error('the link has to be opened first'), { code: 'NOT_CONNECTED' })
    const { channel, args } = recordOf(request)
    const [asked] = Array.isArray(args) ? args : []
    const method = METHODS.get(String(channel))
    // An answer that has begun is read to its end, which says why there is no more of it.
    if (channel === OFFER_CHANNEL || method === 'open') await admit(guest)
    if (channel === OFFER_CHANNEL) return offer(guest)
    if (method) return models.answer(key, method, asked)
    throw Object.assign(new Error('guests may not ask for this'), { code: 'CHANNEL_NOT_ALLOWED' })
  }

  const stop = client.onFrame(({ kind, src, id, payload }) => {
    const guest = parseScopedPeer(src)
    if (guest?.scope !== 'providerShare' || guest.role !== 'guest') return
    if (kind === 'link-open' && id) void open(src, guest, id)
    else if (kind === 'link-close' && !isClosedByHost(payload)) forget(src)
    else if (kind === 'invoke' && id) {
      void settle(() => run(src, guest, payload)).then((answer) => client.answerInvoke(src, id, answer))
    }
  })

  function forget(key: PeerKey): void {
    guests.delete(key)
    models.endRunsOf(key)
  }

  return {
    /** Somebody may come no more. What was on its way to them has ended by then. */
    farewell(memberId: string): void {
      for (const [key, guest] of guests) {
        if (guest.role !== 'guest' || guest.memberId !== memberId) continue
        clock.setTimer(() => {
          forget(key)
          client.closeLink(key, 'revoked', 'inbound')
        }, FAREWELL_MS)
      }
    },
    dispose(): void {
      stop()
      for (const key of [...guests.keys()]) forget(key)
    },
  }
}
