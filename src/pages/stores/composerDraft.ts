import type { TidiedWords } from '@marnu/maker-shared/voice/runs'
import type { PageCapture, ProposedChange } from '@marnu/maker-shared/webBrowserView'

/** A document of the composer as it is stored; the editor checks it when it takes it back. */
export interface ComposerDocument {
  readonly type: 'doc'
  readonly content: readonly ComposerBlock[]
}

type ComposerBlock = Readonly<Record<string, unknown>> & { readonly type: string }

export interface ComposerAttachment {
  readonly id: string
  readonly name: string
  /** Where the agent finds it. */
  readonly path: string
  readonly category: 'image' | 'file'
  readonly mimeType?: string
  /** Of a picture as the conversation shows it. Agents get a large one smaller. */
  readonly url?: string
  /** The user has attached it here. The computer of the session, if that is another one, has to get it first. */
  readonly isOfThisComputer?: true
  /** What the user has drawn on the picture, and the picture without it. */
  readonly annotation?: {
    readonly source: ComposerAttachment
    readonly strokes: readonly { readonly points: readonly { readonly x: number; readonly y: number }[] }[]
  }
}

/** What the user says about a place of a web page. */
export interface BrowserComment {
  readonly id: string
  /** That of its marker on the page. */
  readonly number: number
  readonly text: string
  readonly url: string
  readonly target: PageCapture
  readonly change: ProposedChange
  readonly screenshot?: ComposerAttachment
}

/** What a run of dictation has written into a draft so far. */
export interface SpokenWords {
  readonly runId: string
  /** All that was understood. */
  readonly heard: string
  /** The end of it that no hand has touched since. It stands marked in the text, and only it is replaced. */
  readonly live: string
  /** What of it is tidied. */
  readonly tidied?: TidiedWords
}

/** What the user has written and attached, and not yet sent. */
export interface ComposerDraft {
  readonly text?: ComposerDocument
  readonly attachments: readonly ComposerAttachment[]
  readonly browserComments?: readonly BrowserComment[]
  /** Why the host has given it back. Not stored. */
  readonly problem?: string
  /** Of the message that it will become. One that was given back gets another. */
  readonly clientId?: string
  /** Somebody is still speaking, or was when the page ended. */
  readonly spoken?: SpokenWords
}

/** The message that a draft becomes. */
export interface SentMessage {
  readonly sessionId: string
  readonly clientId: string
}

export interface SentDraft extends ComposerDraft {
  /** Known from the moment that it leaves the page. */
  readonly message?: SentMessage & { readonly windowId?: number }
}

export interface DraftEntry {
  readonly draft: ComposerDraft
  /** On their way to the host: they are the user's again until it has taken them. */
  readonly inFlight: readonly SentDraft[]
}

export const emptyDraft: ComposerDraft = { attachments: [] }

export const isEmptyDraft = ({ text, attachments, browserComments }: ComposerDraft) =>
  !text && !attachments.length && !browserComments?.length

/** One draft from several, in their order. */
export function joinDrafts(drafts: readonly ComposerDraft[]): ComposerDraft {
  const content = drafts.flatMap(({ text }) => text?.content ?? [])
  const browserComments = drafts.flatMap((draft) => draft.browserComments ?? [])
  return {
    ...(content.length ? { text: { type: 'doc' as const, content } } : {}),
    attachments: drafts.flatMap(({ attachments }) => attachments),
    ...(browserComments.length ? { browserComments } : {}),
  }
}

/** What stands in the store, or as much of it as is sound. */
export function readEntry(text: string | null): DraftEntry {
  const stored = parse(text)
  const inFlight = Array.isArray(stored?.inFlight) ? stored.inFlight.map(readSentDraft) : []
  return { draft: readDraft(stored?.draft), inFlight }
}

export const savedAtOf = (text: string | null): number => Number(parse(text)?.savedAt ?? 0)

function parse(text: string | null): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text ?? 'null')
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}

function readDraft(stored: unknown): ComposerDraft {
  const { text, attachments, browserComments, clientId, spoken } = (stored ?? {}) as {
    text?: Partial<ComposerDocument>
    attachments?: unknown
    browserComments?: unknown
    clientId?: unknown
    spoken?: Partial<SpokenWords>
  }
  const isDocument = text?.type === 'doc' && Array.isArray(text.content) && text.content.length > 0
  return {
    ...(isDocument ? { text: text as ComposerDocument } : {}),
    attachments: Array.isArray(attachments) ? attachments.filter(isAttachment) : [],
    ...(Array.isArray(browserComments) ? { browserComments: browserComments.filter(isBrowserComment) } : {}),
    ...(typeof clientId === 'string' ? { clientId } : {}),
    ...(isSpoken(spoken) ? { spoken } : {}),
  }
}

const isSpoken = (value: Partial<SpokenWords> | undefined): value is SpokenWords =>
  [value?.runId, value?.heard, value?.live].every((field) => typeof field === 'string') &&
  (value?.tidied === undefined || [value.tidied?.heard, value.tidied?.text].every((field) => typeof field === 'string'))

function readSentDraft(stored: unknown): SentDraft {
  const { sessionId, clientId, windowId } =
    ((stored ?? {}) as { message?: Partial<SentDraft['message']> }).message ?? {}
  if (typeof sessionId !== 'string' || typeof clientId !== 'string') return readDraft(stored)
  const sender = typeof windowId === 'number' ? { windowId } : {}
  return { ...readDraft(stored), message: { sessionId, clientId, ...sender } }
}

function isAttachment(value: unknown): value is ComposerAttachment {
  const { id, name, path, category } = (value ?? {}) as Partial<Record<keyof ComposerAttachment, unknown>>
  const isText = [id, name, path].every((field) => typeof field === 'string')
  return isText && (category === 'image' || category === 'file')
}

function isBrowserComment(value: unknown): value is BrowserComment {
  const { id, number, text, url, target, change, screenshot } = (value ?? {}) as Partial<BrowserComment>
  const isText = [id, text, url, target?.kind].every((field) => typeof field === 'string')
  const isWhole = isText && typeof number === 'number' && typeof change?.styles === 'object' && change.styles !== null
  return isWhole && (screenshot === undefined || isAttachment(screenshot))
}
