import type { BrowserErrorCode } from '../types'

export interface RefusalAbout {
  /** As HTTP has them. */
  readonly status?: number
  readonly errorCode?: BrowserErrorCode
  readonly data?: Readonly<Record<string, unknown>>
}

/** A failure that says more than its text. It passes from the engine's process to the host. */
export class PageRefusal extends Error {
  override readonly name = 'PageRefusal'
  constructor(
    message: string,
    readonly about: RefusalAbout = {},
  ) {
    super(message)
  }
}

/** For a request that makes no sense. */
export const refuse = (message: string): PageRefusal => new PageRefusal(message, { status: 400 })
