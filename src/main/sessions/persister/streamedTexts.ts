import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { createId } from '@paralleldrive/cuid2'
import { MAX_KNOWN_ROWS } from '../limits'

type StreamedRole = 'assistant' | 'thinking'

/** A text that streams into one row. */
export interface StreamedText {
  readonly clientId: string
  readonly role: StreamedRole
  /** The tool call whose subagent says it; empty for the agent itself. */
  readonly scope: string
  /** The agent's own id of the message. */
  readonly messageId: string | undefined
  readonly createdAt: number
  text: string
  meta: AgentMeta
  isOpen: boolean
  /** Raised by every change, so that a write can tell whether it still has something to do. */
  revision: number
  storedRevision: number
  isWriteQueued: boolean
}

export interface TextPiece {
  readonly role: StreamedRole
  readonly scope: string
  readonly messageId: string | undefined
  readonly text: string
  /** The text is the whole message so far, not its next piece. */
  readonly isWhole: boolean
  readonly isFinal: boolean
  readonly meta: AgentMeta
  /** For the row, if it begins one. */
  readonly rowId?: string | undefined
}

/**
 * Finds the row that each piece of text belongs to. An agent's message is one row, whatever comes between its pieces: a
 * tool may start while it still streams, and its complete text may follow long after.
 */
export class StreamedTexts {
  readonly #open = new Map<string, StreamedText>()
  readonly #byMessageId = new BoundedMap<string, StreamedText>(MAX_KNOWN_ROWS)
  /** The last closed text of each scope, for agents that give their messages no ids. */
  readonly #lastClosed = new Map<string, StreamedText>()
  readonly #onChange: (text: StreamedText) => void

  constructor(onChange: (text: StreamedText) => void) {
    this.#onChange = onChange
  }

  receive(piece: TextPiece, now: () => number): StreamedText {
    const text = this.#rowOf(piece) ?? this.#begin(piece, now())
    // A final record without text confirms what was streamed.
    if (!piece.isWhole && !piece.isFinal) text.text += piece.text
    else if (piece.text) text.text = piece.text
    text.meta = { ...text.meta, ...piece.meta }
    if (piece.isFinal) this.#close(text)
    else this.#keepOpen(text)
    return text
  }

  /** Something else follows in this scope; without a scope, in all of them. */
  close(scope?: string): void {
    for (const text of this.open) if (scope === undefined || text.scope === scope) this.#close(text)
  }

  /** What earlier turns said is final: a repeated text or id means a new message. */
  beginTurn(): void {
    this.#byMessageId.clear()
    this.#lastClosed.clear()
  }

  /** The agent's own answer that is streaming now. */
  get openAnswer(): StreamedText | undefined {
    return this.#open.get(slot('assistant', ''))
  }

  /** Every text that is still streaming. */
  get open(): readonly StreamedText[] {
    return [...this.#open.values()]
  }

  #rowOf({ role, scope, messageId, text, isFinal }: TextPiece): StreamedText | undefined {
    const open = this.#open.get(slot(role, scope))
    if (open && (!messageId || !open.messageId || open.messageId === messageId)) return open
    if (messageId) return this.#byMessageId.get(`${slot(role, scope)}:${messageId}`)
    const last = this.#lastClosed.get(slot(role, scope))
    return isFinal && last?.text && text.startsWith(last.text) ? last : undefined
  }

  #begin({ role, scope, messageId, rowId = createId() }: TextPiece, createdAt: number): StreamedText {
    const text: StreamedText = {
      clientId: rowId,
      role,
      scope,
      messageId,
      createdAt,
      text: '',
      meta: {},
      isOpen: true,
      revision: 0,
      storedRevision: -1,
      isWriteQueued: false,
    }
    if (messageId) this.#byMessageId.set(`${slot(role, scope)}:${messageId}`, text)
    return text
  }

  #keepOpen(text: StreamedText): void {
    const place = slot(text.role, text.scope)
    const previous = this.#open.get(place)
    if (previous && previous !== text) this.#close(previous)
    text.isOpen = true
    this.#open.set(place, text)
    this.#changed(text)
  }

  #close(text: StreamedText): void {
    const place = slot(text.role, text.scope)
    text.isOpen = false
    if (this.#open.get(place) === text) this.#open.delete(place)
    this.#lastClosed.set(place, text)
    this.#changed(text)
  }

  #changed(text: StreamedText): void {
    text.revision++
    this.#onChange(text)
  }
}

function slot(role: StreamedRole, scope: string): string {
  return `${role}:${scope}`
}
