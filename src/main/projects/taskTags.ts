/*
 * Carries out one tag command and reads back what has come of it. The action picks an entry of
 * changes, which writes and answers the ids of the sessions concerned; readResult then fetches the
 * tags and those sessions, for both the caller and the push to the windows. A list command skips
 * the write and the push, and covers all sessions that have tags. Update and reorder also carry
 * what the caller last saw, and end in CONFLICT when that no longer holds.
 */
import { randomUUID } from 'node:crypto'
import { sidebarOrderChannels, type TaskTagResult } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { MAX_TASK_TAGS, normalizeTaskTags, TASK_TAG_COLORS, TASK_TAG_LIMITS } from '@marnu/maker-shared/taskTags'
import { requireEnum, requireInteger, requireObject, requireString } from '../foundation/arguments'
import type { OwnerWork } from '../foundation/ownerWork'
import { MAX_TAGGED_AT_ONCE } from './limits'

/**
 * An action added here needs an entry of the same name in changes, or the lookup there does not
 * compile.
 */
const ACTIONS = ['list', 'create', 'update', 'delete', 'attach', 'detach', 'reorder'] as const
/**
 * The fields stay unknown, so a change has to check those it uses.
 */
type Command = Readonly<Record<string, unknown>>
type Db = OwnerWork['db']

/** Does one command about tags, and tells every window what has come of it. */
export async function executeTaskTagCommand(owner: OwnerWork, value: unknown): Promise<TaskTagResult> {
  const command = requireObject(value, 'command')
  const action = requireEnum(command.action, ACTIONS, 'action')
  if (action === 'list') return readResult(owner.db, null)
  // The inner await ends the write before the reading starts, so the answer shows the new state.
  const result = await readResult(owner.db, await changes[action](owner.db, command))
  owner.push(sidebarOrderChannels.localDb.taskTags.onChanged, result)
  return result
}

/** Each answers the sessions of which the tags have changed. */
const changes = {
  async create(db: Db, { name, color }: Command) {
    const text = requireName(name)
    await refuseKnownName(db, text)
    // Counting and inserting are one statement, so two creations at once cannot both take the last
    // free place. When the limit is reached, HAVING yields no row and nothing is added. The new
    // tag goes to the end: after a highest order of 4 it gets 5, and in an empty table 0.
    const { changes: added } = await db.exec(
      `INSERT INTO task_tags (id, name, name_customized, color, revision, sort_order)
       SELECT ?, ?, 1, ?, 1, coalesce(max(sort_order), -1) + 1 FROM task_tags HAVING count(*) < ?`,
      [randomUUID(), text, requireEnum(color, TASK_TAG_COLORS, 'color'), MAX_TASK_TAGS],
    )
    if (!added) throwIpcError('PRECONDITION_FAILED', `there are ${MAX_TASK_TAGS} tags already`)
    // No session has the new tag yet, so none is reported.
    return []
  },
  async update(db: Db, { tagId, revision, name, color }: Command) {
    const id = requireId(tagId)
    const text = name === undefined ? null : requireName(name)
    // The tag's own id is left out of the search, so a name can be changed in its case alone.
    if (text !== null) await refuseKnownName(db, text, id)
    // A null keeps the old value through coalesce, and a name once marked as customized stays so.
    // The revision in the WHERE clause guards against stale changes: of two updates that both send
    // 1, the first makes it 2 and the second finds no row.
    const { changes: changed } = await db.exec(
      `UPDATE task_tags SET name = coalesce(?, name), name_customized = name_customized OR ?,
         color = coalesce(?, color), revision = revision + 1 WHERE id = ? AND revision = ?`,
      [
        text,
        Number(text !== null),
        color === undefined ? null : requireEnum(color, TASK_TAG_COLORS, 'color'),
        id,
        requireInteger(revision, 'revision'),
      ],
    )
    // A tag that has been deleted ends here too, as it matches no row either.
    if (!changed) throwIpcError('CONFLICT', 'the tag has changed meanwhile')
    return []
  },
  async delete(db: Db, { tagId }: Command) {
    const id = requireId(tagId)
    // This must be read before the links are deleted; afterwards nothing tells which sessions had
    // the tag.
    const tagged = await db.query<{ id: string }>('SELECT session_id AS id FROM session_task_tags WHERE tag_id = ?', [
      id,
    ])
    await db.exec('DELETE FROM task_tags WHERE id = ?', [id])
    // A crash between the two leaves only rows that name no tag.
    await db.exec('DELETE FROM session_task_tags WHERE tag_id = ?', [id])
    return tagged.map((session) => session.id)
  },
  async attach(db: Db, command: Command) {
    const { sessionIds, tagIds } = requireLinks(command)
    // Selecting from both tables drops ids that do not exist, and OR IGNORE passes over links that
    // are there already. Three sessions, one of them unknown, and two tags make four links. The
    // ids travel as JSON, so the statement is the same for any number of them.
    await db.exec(
      `INSERT OR IGNORE INTO session_task_tags (session_id, tag_id)
       SELECT sessions.id, task_tags.id FROM sessions, task_tags
       WHERE sessions.id IN (SELECT value FROM json_each(?)) AND task_tags.id IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(sessionIds), JSON.stringify(tagIds)],
    )
    // All the ids asked for are answered, including those for which nothing changed.
    return sessionIds
  },
  async detach(db: Db, command: Command) {
    const { sessionIds, tagIds } = requireLinks(command)
    await db.exec(
      `DELETE FROM session_task_tags WHERE session_id IN (SELECT value FROM json_each(?))
       AND tag_id IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(sessionIds), JSON.stringify(tagIds)],
    )
    return sessionIds
  },
  async reorder(db: Db, { tagIds, expectedOrder }: Command) {
    // Duplicates are gone after this, so an equal length and the presence of all tags below prove
    // that the same tags are merely rearranged. With a, b, c present, a wish of a, a, b shrinks to
    // two ids and is refused.
    const wished = requireIds(tagIds, MAX_TASK_TAGS)
    const present = (await readTags(db)).map(({ id }) => id)
    const isExpected = JSON.stringify(requireIds(expectedOrder, MAX_TASK_TAGS)) === JSON.stringify(present)
    if (!isExpected || wished.length !== present.length || !present.every((id) => wished.includes(id))) {
      throwIpcError('CONFLICT', 'the order of the tags has changed meanwhile')
    }
    // The key of json_each is the position in the array, so c, a, b gives c 0, a 1 and b 2. A tag
    // that is not in the list keeps its place.
    await db.exec(
      `UPDATE task_tags SET sort_order = coalesce((SELECT key FROM json_each(?) WHERE value = task_tags.id), sort_order)`,
      [JSON.stringify(wished)],
    )
    return []
  },
} satisfies Record<string, (db: Db, command: Command) => Promise<readonly string[]>>

async function readTags(db: Db) {
  // Tags without a sort order come last. SQLite has no booleans, so the flag arrives as a number
  // and is turned into one below.
  const rows = await db.query<{ nameCustomized: number }>(
    `SELECT id, name, name_customized AS nameCustomized, color, revision, sort_order AS sortOrder,
       favorite_order AS favoriteOrder FROM task_tags ORDER BY sort_order IS NULL, sort_order LIMIT ?`,
    [MAX_TASK_TAGS],
  )
  return normalizeTaskTags(rows.map((row) => ({ ...row, nameCustomized: row.nameCustomized !== 0 })))
}

/** Null asks for every session that has tags. */
async function readResult(db: Db, sessionIds: readonly string[] | null): Promise<TaskTagResult> {
  const [tags, links] = await Promise.all([
    readTags(db),
    db.query<{ sessionId: string; tagIds: string }>(
      `SELECT session_id AS sessionId, json_group_array(tag_id) AS tagIds FROM session_task_tags
       ${sessionIds ? 'WHERE session_id IN (SELECT value FROM json_each(?))' : ''} GROUP BY session_id`,
      sessionIds ? [JSON.stringify(sessionIds)] : [],
    ),
  ])
  const tagIdsOf = new Map(links.map((link) => [link.sessionId, JSON.parse(link.tagIds) as string[]]))
  // With ids given, each gets an entry in the order asked, with an empty list if it has no tags.
  // Without them, the sessions are those that have links.
  const sessions = (sessionIds ?? [...tagIdsOf.keys()]).map((id) => ({ sessionId: id, tagIds: tagIdsOf.get(id) ?? [] }))
  return { tags, supportedColors: TASK_TAG_COLORS, sessions }
}

async function refuseKnownName(db: Db, name: string, exceptId = ''): Promise<void> {
  // NOCASE treats upper and lower case alike for ASCII letters only.
  const known = await db.queryOne('SELECT 1 FROM task_tags WHERE name = ? COLLATE NOCASE AND id <> ?', [name, exceptId])
  if (known) throwIpcError('ALREADY_EXISTS', 'there is a tag of this name')
}

function requireName(value: unknown): string {
  // The length is measured before trimming, so blanks around the name count towards the limit. The
  // trimmed text is then checked again.
  return requireString(requireString(value, 'name', { maxLength: TASK_TAG_LIMITS.name }).trim(), 'name')
}

const requireId = (value: unknown) => requireString(value, 'tagId', { maxLength: TASK_TAG_LIMITS.id })

function requireLinks({ sessionIds, tagIds }: Command) {
  return { sessionIds: requireIds(sessionIds, MAX_TAGGED_AT_ONCE), tagIds: requireIds(tagIds, MAX_TASK_TAGS) }
}

function requireIds(value: unknown, most: number): readonly string[] {
  // The limit applies to the list as sent, duplicates included.
  if (!Array.isArray(value) || value.length > most)
    throwIpcError('INVALID_PARAMS', 'ids must be a list, and not too long')
  // A Set keeps the order of first appearance, which reorder relies on.
  return [...new Set(value.map(requireId))]
}
