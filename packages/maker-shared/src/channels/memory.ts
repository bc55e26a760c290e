import { isRecord } from '../records'
import { forDevices, push, request } from './define'

/** What a note is about: the user, what they have corrected or approved, the project, or where to find something. */
export const MEMORY_TYPES = ['user', 'feedback', 'project', 'reference'] as const
export type MemoryType = (typeof MEMORY_TYPES)[number]

/** The server of tools by which agents reach the notes. */
export const MEMORY_SERVER = 'marnu_memory'

/** In UTF-16 units. */
export const MEMORY_TEXT_LIMITS = { title: 120, description: 240, body: 12_000 } as const

export interface MemorySettings {
  /** Agents share notes by the app. */
  readonly maker: boolean
}

export interface MemoryNoteText {
  readonly title: string
  /** One line. */
  readonly description: string
  readonly body: string
}

export interface MemoryNoteKey {
  /** Whose memory it is: that of a project's folder, say. */
  readonly scopeKey: string
  readonly filename: string
}

export interface MemoryNote extends MemoryNoteText {
  readonly type: MemoryType
  /** Stands for all that the file says. */
  readonly version: string
}

export interface ListedMemoryNote extends Omit<MemoryNote, 'body' | 'version'> {
  readonly filename: string
  readonly updatedAt: string
}

export interface MemoryScope {
  readonly scopeKey: string
  /** Null: of all sessions without a project. */
  readonly folder: string | null
  readonly notes: readonly ListedMemoryNote[]
}

/** The role of the message that tells of a note, in the session whose agent wrote it. */
export const MEMORY_CHANGE_ROLE = 'memory_change'

const CHANGES = ['added', 'changed', 'merged', 'removed'] as const

/** What such a message says, as `memoryChange` in its metadata. */
export interface MemoryChange extends MemoryNoteKey {
  readonly kind: (typeof CHANGES)[number]
  readonly title: string
  /** The user has taken it back. */
  readonly isUndone: boolean
}

export function readMemoryChange(value: unknown): MemoryChange | undefined {
  if (!isRecord(value)) return undefined
  const { scopeKey, filename, title } = value
  const kind = CHANGES.find((one) => one === value.kind)
  if (!kind || typeof scopeKey !== 'string' || typeof filename !== 'string' || typeof title !== 'string')
    return undefined
  return { kind, scopeKey, filename, title, isUndone: value.isUndone === true }
}

/** The notes that agents share. */
export const memoryChannels = {
  maker: {
    memoryGetSettings: request<() => MemorySettings>('memory:get-settings'),
    memorySetSettings: request<(settings: MemorySettings) => MemorySettings>('memory:set-settings'),
  },
  memory: {
    list: request<() => readonly MemoryScope[]>('memory:list'),
    /** Null when it is gone. */
    read: request<(note: MemoryNoteKey) => MemoryNote | null>('memory:read', forDevices),
    /** False: it has changed since that version, and stays as it is. */
    save: request<(note: MemoryNoteKey, text: MemoryNoteText, version: string) => boolean>('memory:save', forDevices),
    /** Puts it into the trash of the computer. */
    remove: request<(note: MemoryNoteKey) => void>('memory:remove'),
    /** The same with all notes of all projects. */
    removeAll: request<() => void>('memory:remove-all'),
    /** Takes back what the agent has done, as a message of the session tells it. False: the note has changed since. */
    undo: request<(sessionId: string, clientId: string) => boolean>('memory:undo', forDevices),
    onChanged: push('memory:changed'),
  },
}
