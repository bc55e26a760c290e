import { isRecord, textOf } from '../records'
import type { RemoteDesktopCursor } from './cursor'
import { type DesktopInput, isDesktopInput, MAX_BATCH_EVENTS } from './inputEvents'

// What one computer asks of another one whose screen it shows. Each refusal is one of the codes below.

export interface DesktopDisplay {
  readonly id: string
  readonly name: string
  readonly width: number
  readonly height: number
}

export interface DisplayMode {
  readonly id: string
  readonly width: number
  readonly height: number
  readonly current: boolean
  /** The size that the screen has by itself. */
  readonly native?: boolean
}

/** A screen is seen for as long as somebody has its lease and renews it. */
export interface DesktopLease {
  readonly lease: string
  readonly display: DesktopDisplay
  readonly displays: readonly DesktopDisplay[]
  readonly controlling: boolean
  /** The clipboards of both computers can have the same content. */
  readonly clipboardSync: boolean
}

/** What is new on the screen since the last answer. Without a picture nothing is. */
export interface DesktopFrame {
  /** Counts the pictures: where one is missing, the screen has to be asked for anew. */
  readonly state?: number
  /** Of the whole screen. */
  readonly width?: number
  readonly height?: number
  /** Where the picture belongs on it. */
  readonly part?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  /** Base64. */
  readonly jpeg?: string
  readonly cursor?: RemoteDesktopCursor
}

export interface DesktopClipboard {
  /** Changes with each thing that is copied. */
  readonly version: string
  /** As JSON; null when nothing that can travel has been copied since the version that was named. */
  readonly content: string | null
}

/** What the viewer's page asks; its host adds the lease. */
export type DesktopWish =
  | { readonly op: 'control'; readonly want: boolean }
  | { readonly op: 'heartbeat' }
  /** `anew`: the whole screen, as for somebody who has seen nothing of it. */
  | { readonly op: 'frame'; readonly anew?: boolean }
  | { readonly op: 'input'; readonly sequence: number; readonly events: readonly DesktopInput[] }
  | { readonly op: 'clipboard'; readonly version?: string }
  | { readonly op: 'setClipboard'; readonly content: string }
  | { readonly op: 'displayModes' }
  /** Null gives the screen back the size that it had. */
  | { readonly op: 'setDisplayMode'; readonly modeId: string | null }
  | { readonly op: 'stop' }

export type DesktopRequest =
  | { readonly op: 'start'; readonly displayId?: string }
  /** Offers a direct line, over which all else can be asked from then on. Answers what the other end says of itself. */
  | { readonly op: 'connect'; readonly lease: string; readonly line: string; readonly sdp: string }
  | (DesktopWish & { readonly lease: string })

export interface DesktopAnswers {
  readonly start: DesktopLease
  readonly connect: string
  readonly control: { readonly controlling: boolean }
  readonly heartbeat: { readonly controlling: boolean }
  readonly frame: DesktopFrame
  readonly input: undefined
  readonly clipboard: DesktopClipboard
  readonly setClipboard: { readonly version: string }
  readonly displayModes: readonly DisplayMode[]
  readonly setDisplayMode: { readonly display: DesktopDisplay }
  readonly stop: undefined
}

export type DesktopCode =
  /** Its owner lets nobody see it. */
  | 'DESKTOP_DISABLED'
  /** The user there has said no, or hasn't said anything. */
  | 'DESKTOP_NOT_ALLOWED'
  /** That desktop can't be shown. */
  | 'DESKTOP_UNAVAILABLE'
  /** Somebody else sees it now. */
  | 'DESKTOP_BUSY'
  /** The user there has ended it. */
  | 'DESKTOP_STOPPED'
  | 'DESKTOP_LEASE_EXPIRED'
  | 'DESKTOP_VIEW_ONLY'
  | 'DESKTOP_DISPLAY_MISSING'
  | 'DESKTOP_DISPLAY_MODE_MISSING'
  | 'DESKTOP_VIDEO_UNAVAILABLE'
  | 'CLIPBOARD_NOT_ALLOWED'
  | 'CLIPBOARD_TOO_LONG'
  | 'CLIPBOARD_UNSUPPORTED'
  | 'INVALID_REQUEST'

const MAX_ID_CHARS = 128
const MAX_SDP_CHARS = 131_072

const isId = (value: unknown): value is string => textOf(value) !== undefined && String(value).length <= MAX_ID_CHARS
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0
const isIdOr = (other: null | undefined, value: unknown) => value === other || isId(value)

/** Undefined for what is no request. */
export function parseDesktopRequest(value: unknown): DesktopRequest | undefined {
  if (!isRecord(value)) return undefined
  const { op, lease, displayId } = value
  if (op === 'start') return isIdOr(undefined, displayId) ? (value as DesktopRequest) : undefined
  return isId(lease) && fits(value) ? (value as DesktopRequest) : undefined
}

function fits(request: Readonly<Record<string, unknown>>): boolean {
  const { op, want, anew, sequence, events, version, content, modeId, line, sdp } = request
  switch (op) {
    case 'connect':
      return isId(line) && /^[\da-f-]{36}$/.test(line) && typeof sdp === 'string' && sdp.length <= MAX_SDP_CHARS
    case 'control':
      return typeof want === 'boolean'
    case 'heartbeat':
    case 'displayModes':
    case 'stop':
      return true
    case 'frame':
      return anew === undefined || typeof anew === 'boolean'
    case 'input':
      return (
        isCount(sequence) && Array.isArray(events) && events.length <= MAX_BATCH_EVENTS && events.every(isDesktopInput)
      )
    case 'clipboard':
      return isIdOr(undefined, version)
    case 'setClipboard':
      return typeof content === 'string'
    case 'setDisplayMode':
      return isIdOr(null, modeId)
    default:
      return false
  }
}
