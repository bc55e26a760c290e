import { recordsIn } from '@marnu/maker-shared/records'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import { isListedOnDesktop } from '@marnu/maker-shared/sessionSources'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { MAX_MESSAGES, MAX_SESSIONS } from './limits'

// What another computer says of its sessions, as far as a copy keeps it.

/** Where a page of the device's list begins, and how many it may hold. */
export interface ListedStretch {
  readonly limit: number
  readonly before?: Pick<SessionRow, 'updatedAt'> | undefined
}

export const readRows = (value: unknown): readonly SessionRow[] =>
  recordsIn(value).filter(
    ({ id, updatedAt }) => typeof id === 'string' && typeof updatedAt === 'string',
  ) as unknown as readonly SessionRow[]

export const readMessages = (value: unknown): readonly SessionMessage[] =>
  recordsIn(value).filter((message) =>
    [message.clientId, message.role, message.content, message.createdAt].every((text) => typeof text === 'string'),
  ) as unknown as readonly SessionMessage[]

/** Whatever the device doesn't list any more in this stretch is gone there. */
export function takeListPage(
  known: readonly SessionRow[],
  { limit, before }: ListedStretch,
  page: readonly SessionRow[],
): readonly SessionRow[] {
  const end = page.length < limit ? '' : (page.at(-1)?.updatedAt ?? '')
  const ids = new Set(page.map(({ id }) => id))
  const others = known.filter(
    ({ id, updatedAt }) => !ids.has(id) && (updatedAt < end || (before && updatedAt >= before.updatedAt)),
  )
  return newest([...others, ...page])
}

export function takeRow(known: readonly SessionRow[], row: SessionRow): readonly SessionRow[] {
  return newest([...known.filter(({ id }) => id !== row.id), row])
}

/** Once put away or deleted it is no longer seen. */
const newest = (rows: readonly SessionRow[]) =>
  rows
    .filter((row) => row.status === 'active' && isListedOnDesktop(row) && !row.hiddenAt)
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
    .slice(0, MAX_SESSIONS)

/** What subagents say is read from the device when somebody looks. */
export function takeMessage(known: readonly SessionMessage[], message: SessionMessage): readonly SessionMessage[] {
  if (parentToolUseIdOf(message.agentMeta ?? {})) return known
  const place = known.findIndex(({ clientId }) => clientId === message.clientId)
  if (place >= 0) return known.with(place, message)
  const earlier = known.findLastIndex(({ createdAt }) => createdAt <= message.createdAt)
  return known.toSpliced(earlier + 1, 0, message).slice(-MAX_MESSAGES)
}
