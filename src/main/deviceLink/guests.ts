import type { ScopedPeer } from './line/peerKeys'
import type { Refusal } from './protocol'

// Somebody with an account of his own comes over the same line as the user's devices, and reaches just what he was let into:
// whoever shares something decides here who comes in, and what that one asks and hears.

export type GuestPeer = Extract<ScopedPeer, { readonly role: 'guest' }>

interface GuestRequest {
  readonly deviceId: string
  /** The same when he asks again because no answer came. */
  readonly requestId: string
  /** Aborted once he may ask no more. */
  readonly shutOut: AbortSignal
}

/** Values stand here as they go on the line. */
export interface Guest {
  ask(channel: string, args: readonly unknown[], request: GuestRequest): unknown
  /** What he hears of a push to the windows of this computer; undefined for what isn't his. */
  hear(channel: string, payload: unknown): unknown
}

/** Asked each time that a guest opens his link. */
export type LetGuestIn = (peer: GuestPeer) => Promise<Guest | Refusal>

export const isRefusal = (answer: Guest | Refusal): answer is Refusal => 'ok' in answer

export const NO_LONGER_SHARED: Refusal = {
  ok: false,
  error: { code: 'ACCESS_REVOKED', message: 'this is not shared with you any more' },
}

/** As long as nobody knows who was let in. */
export const letNobodyIn: LetGuestIn = async () => ({
  ok: false,
  error: { code: 'NOT_CONNECTED', message: 'it is not known right now who may come in' },
})
