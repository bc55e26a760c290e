import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'

/** What a line between an app and its agent means for whoever holds the agent. */
export interface LineMeaning {
  /** A turn begins with it, or ends; or there will be none. */
  readonly turn?: 'begins' | 'ends' | 'none'
  /** The agent waits for an answer to it. */
  readonly asks?: string
  /** That answer, or the agent has taken the question back. */
  readonly settles?: string
  /** The app introduces itself; or the agent has heard it. */
  readonly greets?: string
  readonly greeted?: string
  /** A piece of something that comes again as a whole. */
  readonly isPiece?: boolean
}

export interface AgentSpeech {
  said(line: string): LineMeaning
  told(line: string): LineMeaning
}

const NOTHING: LineMeaning = {}
const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const part = (value: unknown): JsonRecord => (isRecord(value) ? value : {})
const meaning = (name: keyof LineMeaning, id: unknown): LineMeaning => (text(id) ? { [name]: id } : NOTHING)

const claudeCode: AgentSpeech = {
  said(line) {
    // Most lines, and long ones.
    if (line.startsWith('{"type":"stream_event"')) return { isPiece: true }
    const { type, request_id, request, response } = parseJsonRecord(line) ?? {}
    if (type === 'result') return { turn: 'ends' }
    if (type === 'control_response') return meaning('greeted', part(response).request_id)
    if (type === 'control_cancel_request') return meaning('settles', request_id)
    return type === 'control_request' && part(request).subtype ? meaning('asks', request_id) : NOTHING
  },
  told(line) {
    const { type, request_id, request, response } = parseJsonRecord(line) ?? {}
    if (type === 'user') return { turn: 'begins' }
    if (type === 'control_response') return meaning('settles', part(response).request_id)
    return type === 'control_request' && part(request).subtype === 'initialize'
      ? meaning('greets', request_id)
      : NOTHING
  },
}

/** Those for which an extension waits. */
const PI_DIALOGS: readonly unknown[] = ['select', 'confirm', 'input', 'editor']

const pi: AgentSpeech = {
  said(line) {
    if (line.startsWith('{"type":"message_update"')) return { isPiece: true }
    const { type, id, method, data } = parseJsonRecord(line) ?? {}
    if (type === 'agent_start') return { turn: 'begins' }
    if (type === 'agent_settled') return { turn: 'ends' }
    if (type === 'response')
      return { greeted: text(id) ?? '', ...(part(data).disposition === 'handled' && { turn: 'none' }) }
    return type === 'extension_ui_request' && PI_DIALOGS.includes(method) ? meaning('asks', id) : NOTHING
  },
  told(line) {
    const { type, id } = parseJsonRecord(line) ?? {}
    if (type === 'prompt') return { turn: 'begins' }
    if (type === 'extension_ui_response') return meaning('settles', id)
    return type === 'get_state' ? meaning('greets', id) : NOTHING
  },
}

const silent: AgentSpeech = { said: () => NOTHING, told: () => NOTHING }

const SPEECHES: Readonly<Record<AgentKind, AgentSpeech>> = { 'claude-code': claudeCode, codex: silent, pi }

export const speechOf = (kind: AgentKind): AgentSpeech => SPEECHES[kind]

/** What belongs to the app of the moment. Another one has no use for it. */
export const isPassing = ({ asks, settles, greeted }: LineMeaning): boolean =>
  asks !== undefined || settles !== undefined || greeted !== undefined
