/*
 * Keeps two preferences: a list of session ids with their panel's memory, and the tree choices
 * that all sessions share. Both check what was stored field by field, so a malformed value falls
 * back to a default instead of reaching the panel.
 */
import { LocalPreference } from '../../stores/LocalPreference'

interface SessionMemory {
  readonly treeWidth?: number
}

export interface TreeChoices {
  readonly showIgnored: boolean
  readonly docMode: boolean
}

const MOST_SESSIONS = 100
export const DEFAULT_TREE_WIDTH = 260

/** How each session's panel looked last, the latest first. */
const memories = new LocalPreference<readonly (readonly [string, SessionMemory])[]>(
  'marnu.files.sessions',
  (stored) => (Array.isArray(stored) ? stored.flatMap(parseMemory) : []),
  { followOtherWindows: false },
)

export const treeChoices = new LocalPreference<TreeChoices>('marnu.files.tree', (stored) => {
  const { showIgnored, docMode } = (stored ?? {}) as Partial<Record<keyof TreeChoices, unknown>>
  return { showIgnored: showIgnored === true, docMode: docMode === true }
})

export const memoryOf = (sessionId: string): SessionMemory =>
  memories.getSnapshot().find(([known]) => known === sessionId)?.[1] ?? {}

/**
 * Merges the change into what is known and puts the session first. The cut at the end therefore
 * drops the session that was changed longest ago.
 */
export function remember(sessionId: string, change: SessionMemory): void {
  const others = memories.getSnapshot().filter(([known]) => known !== sessionId)
  const memory = { ...memoryOf(sessionId), ...change }
  memories.set([[sessionId, memory] as const, ...others].slice(0, MOST_SESSIONS))
}

/**
 * Answers with no entry or one, so that flatMap leaves out the malformed ones.
 */
function parseMemory(entry: unknown): (readonly [string, SessionMemory])[] {
  if (!Array.isArray(entry) || typeof entry[0] !== 'string') return []
  const { treeWidth } = (entry[1] ?? {}) as Partial<Record<keyof SessionMemory, unknown>>
  return [[entry[0], typeof treeWidth === 'number' ? { treeWidth } : {}]]
}
