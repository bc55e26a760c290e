import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { groupBy } from '@marnu/maker-shared/groupBy'
import type { Conversation, RecordFile } from './types'

/** By its key a conversation is known again; the id of its session begins with it. */
export const keyOf = (agent: AgentKind, id: string) => `${agent === 'claude-code' ? 'claude' : agent}-${id}`

/** What the files hold, the newest first: one conversation may have several. */
export function findConversations(files: readonly RecordFile[]): readonly Omit<Conversation, 'isDialogue'>[] {
  const conversations = [...groupBy(files, ({ agent, id }) => keyOf(agent, id))].flatMap(([key, parts]) => {
    const inOrder = parts.toSorted(byAge)
    const summaries = inOrder.flatMap(({ summary }) => summary ?? [])
    const [first, newest, latest] = [summaries[0], inOrder.at(-1), summaries.at(-1)]
    if (!newest) return []
    const { agent, id, file } = newest
    // Nobody says anything in it, or only another agent.
    if (!first || !latest || first.origin === 'agent') return { ...NOTHING, key, agent, id, file }
    return { ...latest, origin: first.origin, title: first.title, key, agent, id, file }
  })
  return conversations.sort((a, b) => b.updatedAt - a.updatedAt)
}

const NOTHING = {
  origin: 'agent',
  title: '',
  workingDir: '',
  updatedAt: 0,
  isArchived: false,
} as const

/** The names of Codex' files begin with the time. Of two copies of a record the one counts that was written last. */
function byAge(a: RecordFile, b: RecordFile): number {
  const [nameA, nameB] = [path.basename(a.file), path.basename(b.file)]
  if (nameA !== nameB) return nameA < nameB ? -1 : 1
  return a.modifiedAt - b.modifiedAt
}
