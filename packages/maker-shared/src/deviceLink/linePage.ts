// How the host speaks with its page that holds the direct lines to other computers.

export const LINE_PAGE_SCRIPT = '/page.js'
/** What is to leave, by its id; the page reads it once. */
export const LINE_OUT_PATH = '/out'
/** Where the page brings what has arrived, with its line and its id. */
export const LINE_IN_PATH = '/in'
/** The largest piece of a file that travels at once. */
export const MAX_PART_BYTES = 2 * 1024 * 1024

export type IceServers = readonly {
  readonly urls: string | readonly string[]
  readonly username?: string
  readonly credential?: string
}[]

/** Each is answered. The first two answer what this end says of itself. */
export type LineCommand =
  | { readonly action: 'offer'; readonly line: string; readonly iceServers: IceServers }
  | { readonly action: 'accept'; readonly line: string; readonly iceServers: IceServers; readonly sdp: string }
  /** Answered once the line stands. */
  | { readonly action: 'answer'; readonly line: string; readonly sdp: string }
  | { readonly action: 'send'; readonly line: string; readonly part: string; readonly size: number }
  | { readonly action: 'close'; readonly line: string }

export type ToLinePage = LineCommand & { readonly id: number }

export type FromLinePage =
  /** It hears from now on. */
  | { readonly isReady: true }
  | { readonly id: number; readonly ok: true; readonly value: string }
  | { readonly id: number; readonly ok: false; readonly error: string }
  /** It has ended without being asked to. */
  | { readonly lost: string }
