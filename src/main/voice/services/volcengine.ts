/*
 * Speaks Volcengine's streaming recognition, whose messages are binary frames: a short header, a
 * number, a length and a payload. Sound is gathered until it fills a frame, and `commit` sends the
 * rest, marked as the last. An incoming frame is first unpacked into a record, which `read` then
 * turns into news. The running number, the gathered sound and the latest transcript belong to one
 * protocol object, so it can serve only one line.
 */
import { randomUUID } from 'node:crypto'
import { gunzipSync, gzipSync } from 'node:zlib'
import { isRecord, type JsonRecord, parseJson } from '@marnu/maker-shared/records'
import { VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'
import { MAX_MESSAGE_BYTES } from '../limits'
import { volcengineSaucLanguageCode } from './languageCodes'
import type { AsrFailure, AsrNews, AsrProtocol } from './types'

export const VOLCENGINE_ORIGIN = 'wss://openspeech.bytedance.com'
const MODEL_NAME = 'bigmodel'
/** So long a silence ends a sentence, which is then heard a second time as a whole. */
const NONSTREAM_END_WINDOW_MS = 800
/** It wants 100 to 200 ms of sound at once. */
const MIN_FRAME_BYTES = (VOICE_SAMPLE_RATE * 2) / 10

const VERSION = 1
/**
 * Counted in words of four bytes, so 1 means a header of four bytes.
 */
const HEADER_WORDS = 1
const TYPE = { request: 1, audio: 2, answer: 9, error: 15 }
/** The two lower bits: a number of its own, and the last one. */
const NUMBERED = 1
const LAST = 2
const SERIALIZATION = { none: 0, json: 1 }
const COMPRESSION = { none: 0, gzip: 1 }

/**
 * `payload` is handed over unpacked, as the encoder packs it where `compression` says so.
 * `sequence` is written only if `flags` contains `NUMBERED`.
 */
interface VolcengineRequest {
  readonly messageType: number
  readonly flags: number
  readonly serialization: number
  readonly compression: number
  readonly sequence: number
  readonly payload: Uint8Array
}

export function encodeVolcengineRequest(request: VolcengineRequest): Uint8Array {
  const { messageType, flags, serialization, compression, sequence } = request
  const payload = compression === COMPRESSION.gzip ? gzipSync(request.payload) : request.payload
  const isNumbered = (flags & NUMBERED) !== 0
  // Four bytes of header, four for the number if there is one, and four for the length.
  const head = Buffer.alloc(isNumbered ? 12 : 8)
  // Each byte holds two values of four bits. A numbered frame of packed sound begins with 0x11,
  // 0x21, 0x01, and the last one has 0x23 in the second place. The fourth byte stays zero from
  // `alloc`.
  head.set([(VERSION << 4) | HEADER_WORDS, (messageType << 4) | flags, (serialization << 4) | compression])
  if (isNumbered) head.writeInt32BE(sequence, 4)
  // The length is that of the payload after packing, and it fills the last four bytes of either
  // head.
  head.writeUInt32BE(payload.length, head.length - 4)
  return Buffer.concat([head, payload])
}

/** What a frame of the service says, or nothing for one that can't be read. */
function decodeVolcengineAnswer(frame: Uint8Array): JsonRecord | undefined {
  const data = Buffer.from(frame.buffer, frame.byteOffset, frame.byteLength)
  try {
    const [words, kind, form] = [data.readUInt8(0) & 15, data.readUInt8(1), data.readUInt8(2)]
    let place = words * 4
    if (kind >> 4 === TYPE.error) return { code: data.readUInt32BE(place) }
    if (kind >> 4 !== TYPE.answer) return undefined
    if (kind & NUMBERED) place += 4
    // `place` now points at the length. In a numbered answer with a header of four bytes, the
    // number is at 4, the length at 8 and the payload begins at 12.
    const payload = data.subarray(place + 4, place + 4 + data.readUInt32BE(place))
    // `gunzipSync` throws on empty input, so an empty payload goes past it. It also throws beyond
    // `maxOutputLength`, and such a frame then counts as unreadable.
    const isPacked = (form & 15) === COMPRESSION.gzip && payload.length > 0
    const text = isPacked ? gunzipSync(payload, { maxOutputLength: MAX_MESSAGE_BYTES }) : payload
    return { isLast: (kind & LAST) !== 0, result: parseJson(text.toString()) }
  } catch {
    return undefined // too short, or packed in some other way
  }
}

const TRANSCRIPT_NAMES: ReadonlySet<string> = new Set(['text', 'transcript', 'sentence', 'asr_text'])

/** The longest text anywhere in an answer: the whole stands beside its sentences. */
export function extractTranscript(answer: unknown): string {
  let longest = ''
  const rest = [answer]
  while (rest.length) {
    const value = rest.pop()
    if (Array.isArray(value)) for (const one of value) rest.push(one)
    if (!isRecord(value)) continue
    for (const [name, member] of Object.entries(value)) {
      // Only a strictly longer text replaces the one found. With `Hello.` and `How are you?`
      // beside `Hello. How are you?`, the last wins, in whatever order they are visited.
      if (typeof member !== 'string') rest.push(member)
      else if (TRANSCRIPT_NAMES.has(name.toLowerCase()) && member.trim().length > longest.length)
        longest = member.trim()
    }
  }
  return longest
}

/** Volcengine's streaming recognition. `key` is the number of the user's app there and its token, with a colon between. */
export function volcengineSauc(key: string, sourceLanguage: string): AsrProtocol {
  // Only the first colon divides, so later ones stay in the token. Without a colon this is -1: the
  // app key is then empty, and the whole `key` is sent as the token.
  const colon = key.indexOf(':')
  const language = volcengineSaucLanguageCode(sourceLanguage)
  let sequence = 1
  let gathered: Uint8Array[] = []
  let transcript = ''
  const sendSound = (isLast: boolean) => {
    // The greeting has taken number 1, so sound starts at 2. The last frame carries its number
    // negated: two frames and the end give 2, 3 and -4.
    sequence++
    const payload = Buffer.concat(gathered)
    gathered = []
    return encodeVolcengineRequest({
      ...{ messageType: TYPE.audio, serialization: SERIALIZATION.none, compression: COMPRESSION.gzip, payload },
      ...(isLast ? { flags: NUMBERED | LAST, sequence: -sequence } : { flags: NUMBERED, sequence }),
    })
  }
  return {
    url: `${VOLCENGINE_ORIGIN}/api/v3/sauc/bigmodel_async`,
    headers: {
      'X-Api-App-Key': key.slice(0, Math.max(0, colon)),
      'X-Api-Access-Key': key.slice(colon + 1),
      'X-Api-Resource-Id': 'volc.bigasr.sauc.duration',
      'X-Api-Connect-Id': randomUUID(),
    },
    sampleRate: VOICE_SAMPLE_RATE,
    isReadyAtOnce: true,
    hasOnePart: true,
    lineIdHeader: 'x-tt-logid',
    greeting: encodeVolcengineRequest({
      ...{ messageType: TYPE.request, serialization: SERIALIZATION.json, compression: COMPRESSION.gzip },
      ...{ flags: NUMBERED, sequence },
      payload: Buffer.from(
        JSON.stringify({
          user: { uid: 'tovra-maker' },
          audio: { format: 'pcm', codec: 'raw', rate: VOICE_SAMPLE_RATE, bits: 16, channel: 1 },
          request: {
            ...{ model_name: MODEL_NAME, result_type: 'full', show_utterances: true },
            ...{ enable_nonstream: true, end_window_size: NONSTREAM_END_WINDOW_MS },
            ...{ enable_punc: true, enable_itn: true, ...(language ? { language } : {}) },
          },
        }),
      ),
    }),
    append(pcm) {
      // The array is kept, not copied, until its frame is sent, so the caller must not write to it
      // again.
      gathered.push(pcm)
      const length = gathered.reduce((sum, one) => sum + one.length, 0)
      return length < MIN_FRAME_BYTES ? undefined : sendSound(false)
    },
    // This goes out even if no sound is left over, because the frame also carries the mark of the
    // end.
    commit: () => sendSound(true),
    unpack: decodeVolcengineAnswer,
    read({ code, isLast, result }) {
      if (typeof code === 'number') return readCode(code)
      // An answer without text keeps the transcript known so far, so a bare last frame still makes
      // the whole text final.
      transcript = extractTranscript(result) || transcript
      return { kind: isLast ? 'final' : 'sofar', text: transcript }
    },
  }
}

const NOTHING_TO_HEAR = 45_000_002
const TOO_LITTLE_AT_A_TIME = 45_000_081

/** Codes from 55,000,000 on are the service's own trouble, those below what it was sent. */
function readCode(code: number): AsrNews {
  if (code === NOTHING_TO_HEAR) return { kind: 'final', text: '' }
  // 45,000,081 is passing although it lies below the limit, while its neighbour 45,000,080 would
  // be `refused`.
  const isPassing = code >= 55_000_000 || code === TOO_LITTLE_AT_A_TIME
  const failure: AsrFailure = { reason: isPassing ? 'unreachable' : 'refused', detail: String(code), isPassing }
  return { kind: 'failure', failure }
}
