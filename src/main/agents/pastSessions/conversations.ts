import path from 'node:path'
import type { PastSessionScan } from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { keyOf, type StoredSessions } from './storedSessions'
import type { RecordFile, RecordSummary } from './types'

/** A conversation of the user that can be imported. */
export interface Conversation extends RecordSummary, Pick<RecordFile, 'agent' | 'id' | 'file'> {
  readonly key: string
}

interface Found {
  /** Newest first. */
  readonly conversations: readonly Conversation[]
  readonly rejected: PastSessionScan['rejected']
}

/** What the files hold: one conversation may have several. */
export function findConversations(files: readonly RecordFile[], { agentSessionIds, imported }: StoredSessions): Found {
  const rejected = { claude: 0, codex: 0, pi: 0, existing: 0 }
  const conversations: Conversation[] = []
  for (const [key, parts] of groupBy(files, ({ agent, id }) => keyOf(agent, id))) {
    const inOrder = [...parts].sort(byAge)
    const summaries = inOrder.flatMap(({ summary }) => summary ?? [])
    const [first, newest, latest] = [summaries[0], inOrder.at(-1), summaries.at(-1)]
    if (!first || !latest || !newest || first.origin === 'agent') {
      const agent = parts[0]?.agent ?? 'pi'
      rejected[agent === 'claude-code' ? 'claude' : agent]++
    } else if (!imported.has(key) && (first.origin === 'app' || agentSessionIds.has(newest.id))) rejected.existing++
    else {
      const { agent, id, file } = newest
      conversations.push({ ...latest, title: first.title, key, agent, id, file })
    }
  }
  return { conversations: conversations.sort((a, b) => b.updatedAt - a.updatedAt), rejected }
}

/** The names of Codex' files begin with the time. Of two copies of a record the one counts that was written last. */
function byAge(a: RecordFile, b: RecordFile): number {
  const [nameA, nameB] = [path.basename(a.file), path.basename(b.file)]
  if (nameA !== nameB) return nameA < nameB ? -1 : 1
  return a.modifiedAt - b.modifiedAt
}
