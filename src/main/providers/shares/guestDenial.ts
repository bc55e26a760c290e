import { recordOf } from '@marnu/maker-shared/records'

/** Why a guest gets nothing, as the guest's own app can tell it apart. */
const DENIAL_REASONS = ['paused', 'ended', 'off', 'busy', 'model'] as const
export type DenialReason = (typeof DENIAL_REASONS)[number]

/** It travels to the guest, so it says nothing of this computer. */
export class GuestDenied extends Error {
  override readonly name = 'GuestDenied'
  readonly reason: DenialReason
  /** For what refuses a request before anything has begun. */
  readonly code: string
  constructor(reason: DenialReason) {
    super(WORDS[reason])
    this.reason = reason
    this.code = CODE_PREFIX + reason.toUpperCase()
  }
}

const CODE_PREFIX = 'SHARE_'

/** What the owner's computer has given as its reason; undefined where it has said nothing. */
export function denialIn(error: unknown): DenialReason | undefined {
  const { reason, code } = recordOf(error)
  return DENIAL_REASONS.find((one) => reason === one || code === CODE_PREFIX + one.toUpperCase())
}

const WORDS: Readonly<Record<DenialReason, string>> = {
  paused: 'its owner has paused it for you',
  ended: 'it is no longer shared with you',
  off: 'nobody there can say now who may use it',
  busy: 'too many of your requests are being answered',
  model: 'this model is not shared',
}

/** What the user reads who wanted a model of somebody else. Without a name nobody knows any more which it was. */
export function describeDenial(name: string | undefined, reason: DenialReason | undefined): string {
  const which = name === undefined ? 'This provider' : `"${name}"`
  if (reason === 'paused') return `${which} is paused: its owner has done that. Ask them, or choose another model.`
  if (reason === 'ended') return `${which} is no longer shared with you. Choose another model.`
  if (reason === 'busy') return `${which} answers no more requests of yours at the same time. Try again in a moment.`
  if (reason === 'model') return `${which} doesn't offer this model any more. Choose another one.`
  return `${which} can't be reached: its owner's computer is off or offline. Try again later, or choose another model.`
}
