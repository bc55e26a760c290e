import { parseJsonRecord } from './records'
import { readAgentInputReferences } from './references/agentReferences'
import type {
  PastedTextRange,
  PersistedFile,
  PersistedImage,
  PersistedSessionReference,
  PersistedUserContent,
  TextRange,
} from './userContent'

const MAX_PERSISTED_SESSION_REFERENCES = 20
const MAX_PERSISTED_REFERENCE_MESSAGES = 200

/** What the composer puts into a user's message row. Fields that say nothing are left out. */
export function encodePersistedUserContent({
  text,
  images = [],
  files = [],
  quotesEncoded = false,
  pastedTextRanges = [],
  slashCommandRanges,
  sessionReferences = [],
  agentReferences = [],
}: Partial<PersistedUserContent> & Pick<PersistedUserContent, 'text'>): string {
  const content: PersistedUserContent = {
    text,
    images,
    files,
    ...(quotesEncoded ? { quotesEncoded } : {}),
    ...(pastedTextRanges.length ? { pastedTextRanges } : {}),
    ...(slashCommandRanges ? { slashCommandRanges } : {}),
    ...(sessionReferences.length ? { sessionReferences } : {}),
    ...(agentReferences.length ? { agentReferences } : {}),
  }
  // How a bot was when the message was sent is no part of the message.
  return JSON.stringify(content, (key, value) => (key === 'hostSnapshot' ? undefined : value))
}

/** A stored message's content as the composer needs it to take the message back, or null when it is none. */
export function readPersistedUserContent(content: string): PersistedUserContent | null {
  const parsed = parseJsonRecord(content) ?? {}
  const { text, images, files, quotesEncoded, pastedTextRanges, slashCommandRanges } = parsed
  if (typeof text !== 'string') return null
  return {
    text,
    images: list<PersistedImage>(images).filter(({ url }) => typeof url === 'string'),
    files: list<PersistedFile>(files).filter(({ path }) => typeof path === 'string'),
    ...(quotesEncoded === true ? { quotesEncoded } : {}),
    pastedTextRanges: readPastedTextRanges(pastedTextRanges, text),
    ...(Array.isArray(slashCommandRanges) ? { slashCommandRanges: readRanges(slashCommandRanges, text) } : {}),
    sessionReferences: readSessionReferences(parsed.sessionReferences),
    agentReferences: readAgentInputReferences(parsed.agentReferences, text),
  }
}

/** The records of a list; whoever asks looks at the fields that count. */
function list<T>(value: unknown): T[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'object' && item !== null) : []
}

/** One range that doesn't fit makes all of them doubtful: the text is then shown as it is. */
function readRanges<T extends TextRange>(value: unknown, text: string): readonly T[] {
  const ranges = list<T>(value)
  let free = 0
  const isSound = ranges.every(({ start, end }) => {
    const fits = Number.isInteger(start) && Number.isInteger(end) && start >= free && start < end && end <= text.length
    free = end
    return fits
  })
  return isSound ? ranges : []
}

function readPastedTextRanges(value: unknown, text: string): readonly PastedTextRange[] {
  const ranges = readRanges<PastedTextRange>(value, text)
  return ranges.every(({ display }) => typeof display === 'string') ? ranges : []
}

function readSessionReferences(value: unknown): readonly PersistedSessionReference[] {
  const references = list<PersistedSessionReference>(value)
  const isSound = references.every(
    ({ sessionId, messageClientId = sessionId, range, messageCount, truncated }) =>
      [sessionId, messageClientId].every((id) => typeof id === 'string' && id !== '') &&
      (range === 'recent' || range === 'around-anchor') &&
      Number.isInteger(messageCount) &&
      messageCount >= 0 &&
      messageCount <= MAX_PERSISTED_REFERENCE_MESSAGES &&
      typeof truncated === 'boolean',
  )
  return isSound && references.length <= MAX_PERSISTED_SESSION_REFERENCES ? references : []
}
