import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { isRecord, type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { CHUNK_BYTES, MAX_MESSAGE_BYTES } from './limits'

// What has to arrive travels as numbered messages of a stream, long ones in pieces.

export const TRANSPORT_MARKER = '$stream'
const TRANSPORT_VERSION = 1
export const DEVICE_LINK_TRANSPORT_ACK_CHANNEL = 'device-link:transport-ack'
const MAX_STREAM_ID_CHARS = 64
const MIN_PACKED_CHARS = 4096
const MAX_SEGMENTS = Math.ceil(MAX_MESSAGE_BYTES / (CHUNK_BYTES - 3))

export interface Segment {
  readonly index: number
  readonly total: number
  /** Of the whole message. */
  readonly totalBytes: number
}

export interface TransportHeader {
  readonly streamId: string
  /** The stream of the receiver, as the sender knows it. When it has begun anew, this is not meant for it. */
  readonly to: string
  readonly seq: number
  /** The first message that the sender still has. */
  readonly baseSeq: number
  readonly segment?: Segment
}

/** Where the pieces of a text end; never within a character. */
export function chunkEnds(text: Uint8Array, maxBytes: number): readonly number[] {
  if (maxBytes < 4) throw new Error('a piece has to hold a character')
  const ends: number[] = []
  for (let end = 0; text.length - end > maxBytes; ends.push(end)) {
    end += maxBytes
    while (((text[end] ?? 0) & 0xc0) === 0x80) end--
  }
  return [...ends, text.length]
}

/** The payload of one frame. What is worth it travels packed. */
export function reliablePayload({ baseSeq, segment, ...header }: TransportHeader, text: string): JsonRecord {
  const more = { ...(baseSeq > 1 && { baseSeq }), ...(segment && { segment }) }
  const packed = text.length < MIN_PACKED_CHARS ? text : deflateRawSync(text, { level: 1 }).toString('base64')
  const data = packed.length < text.length * 0.9 ? { packed } : { data: text }
  return { [TRANSPORT_MARKER]: { version: TRANSPORT_VERSION, ...header, ...more }, ...data }
}

export interface ReliablePiece {
  readonly header: TransportHeader
  /** Null when it can't be unpacked. */
  readonly text: () => string | null
}

export function readReliablePayload(payload: unknown): ReliablePiece | null {
  if (!isRecord(payload)) return null
  const { data, packed, [TRANSPORT_MARKER]: marker } = payload
  const { version, streamId, to, seq, baseSeq = 1, segment } = recordOf(marker)
  const [given, text] = typeof packed === 'string' ? [packed, () => unpack(packed)] : [data, () => String(data)]
  if (typeof given !== 'string' || given.length > CHUNK_BYTES) return null
  if (version !== TRANSPORT_VERSION || !isStreamId(streamId) || !isStreamId(to)) return null
  if (!isCount(seq, 1) || !isCount(baseSeq, 1) || baseSeq > seq) return null
  const header = { streamId, to, seq, baseSeq }
  if (segment === undefined) return { header, text }
  const { index, total, totalBytes } = recordOf(segment)
  if (!isCount(total, 2) || total > MAX_SEGMENTS || !isCount(index, 0) || index >= total) return null
  if (!isCount(totalBytes, 1) || totalBytes > MAX_MESSAGE_BYTES) return null
  return { header: { ...header, segment: { index, total, totalBytes } }, text }
}

function unpack(packed: string): string | null {
  try {
    return inflateRawSync(Buffer.from(packed, 'base64'), { maxOutputLength: CHUNK_BYTES }).toString()
  } catch {
    return null
  }
}

export interface TransportAck {
  readonly streamId: string
  /** Everything up to there has arrived. */
  readonly ackSeq: number
  /** The latest message of which something has. */
  readonly seenSeq: number
  /** Wants an answer, which repeats this number. */
  readonly asks?: number
  readonly answers?: number
}

export const ackPayload = (ack: TransportAck): JsonRecord => ({
  channel: DEVICE_LINK_TRANSPORT_ACK_CHANNEL,
  payload: ack,
})

export function parseTransportAck(payload: unknown): TransportAck | null {
  const { channel, payload: told } = recordOf(payload)
  const { streamId, ackSeq, seenSeq, asks, answers } = recordOf(told)
  if (channel !== DEVICE_LINK_TRANSPORT_ACK_CHANNEL || !isStreamId(streamId)) return null
  if (!isCount(ackSeq, 0) || !isCount(seenSeq, 0)) return null
  return { streamId, ackSeq, seenSeq, ...(isCount(asks, 0) && { asks }), ...(isCount(answers, 0) && { answers }) }
}

export const isStreamId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_STREAM_ID_CHARS

const isCount = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && Number(value) >= least
