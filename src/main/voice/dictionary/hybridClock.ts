import { createHash } from 'node:crypto'

/**
 * When a change was made, and on which computer: nine digits of its time, six of a counter, "@" and the node. As texts,
 * stamps stand in the order of the changes.
 */
export type HlcStamp = string

/** Time and counter. */
export const HLC_PREFIX_LENGTH = 15
const TIME_LENGTH = 9
const MAX_COUNTER = 36 ** (HLC_PREFIX_LENGTH - TIME_LENGTH) - 1
const NODE = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}'
const NODE_ID = new RegExp(`^${NODE}$`)
/** After "~" stands what a move was made of, in place of a node. */
const STAMP = new RegExp(`^[0-9a-z]{${HLC_PREFIX_LENGTH}}(?:@${NODE}|~[0-9a-f]{32})$`)

/** A clock that never goes back and is ahead of all that its node has seen. */
export interface HlcClock {
  readonly nodeId: string
  readonly wallMs: number
  readonly counter: number
}

export function tickHlc(clock: HlcClock, nowMs: number): { readonly clock: HlcClock; readonly stamp: HlcStamp } {
  const { nodeId, counter } = clock
  const isFull = counter >= MAX_COUNTER
  const wallMs = Math.max(clock.wallMs + (isFull ? 1 : 0), Math.floor(nowMs))
  const next = { nodeId, wallMs, counter: wallMs === clock.wallMs ? counter + 1 : 0 }
  return { clock: next, stamp: `${digits(wallMs, TIME_LENGTH)}${digits(next.counter, 6)}@${nodeId}` }
}

/** The clock as it has to stand once its node has seen the stamp. */
export function advanceHlc(clock: HlcClock, seen: HlcStamp | undefined): HlcClock {
  if (seen === undefined) return clock
  const [wallMs, counter] = [hlcWallMs(seen), Number.parseInt(seen.slice(TIME_LENGTH, HLC_PREFIX_LENGTH), 36)]
  const isBehind = wallMs > clock.wallMs || (wallMs === clock.wallMs && counter > clock.counter)
  return isBehind ? { nodeId: clock.nodeId, wallMs, counter } : clock
}

const digits = (value: number, length: number) => value.toString(36).padStart(length, '0')

export const isNodeId = (value: unknown): value is string => typeof value === 'string' && NODE_ID.test(value)

export const isHlcStamp = (value: unknown): value is HlcStamp => typeof value === 'string' && STAMP.test(value)

export const hlcWallMs = (stamp: HlcStamp): number => Number.parseInt(stamp.slice(0, TIME_LENGTH), 36)

export const isMoveTag = (stamp: HlcStamp): boolean => stamp[HLC_PREFIX_LENGTH] === '~'

/** Undefined for the tag of a move, which belongs to nobody. */
export const hlcNodeId = (stamp: HlcStamp): string | undefined =>
  isMoveTag(stamp) ? undefined : stamp.slice(HLC_PREFIX_LENGTH + 1)

/** Positive when the first is the later one. */
export const compareHlc = (a: HlcStamp, b: HlcStamp): number => (a < b ? -1 : a > b ? 1 : 0)

export const maxHlc = (a: HlcStamp, b: HlcStamp): HlcStamp => (a > b ? a : b)

/** Two computers that make the same move make the same tag, so that nothing doubles. */
export function deriveMoveTag(tag: HlcStamp, targetKey: string): HlcStamp {
  const origin = createHash('sha256').update(`${tag} ${targetKey}`).digest('hex').slice(0, 32)
  return `${tag.slice(0, HLC_PREFIX_LENGTH)}~${origin}`
}
