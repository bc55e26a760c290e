/*
 * Keeps the cards of conversations in the ghost_cards table, one row per call id. A write inserts
 * or replaces a card and now and then prunes the table to its newest rows, counting writes in
 * memory. Changing only the height leaves a card's age alone, so it affects neither the order of
 * the list nor what is pruned.
 */
import type { OwnerWork } from '../../foundation/ownerWork'
import { MAX_CARD_ROWS, PRUNE_EVERY } from './limits'

export interface CardRow {
  readonly id: string
  readonly ghostKey: string
  readonly sessionId: string
  readonly html: string
  readonly height: number
}

const COLUMNS = 'call_id AS id, ghost_id AS ghostKey, session_id AS sessionId, html, height'

/** One row for each place in a conversation that has a card; the oldest go when there are too many. */
export function createCardStore(owner: Pick<OwnerWork, 'db'>, now: () => number) {
  let written = 0

  async function pruneGhostCards(): Promise<number> {
    // LIMIT -1 means no limit in SQLite, so this takes all rows after the newest MAX_CARD_ROWS.
    // Where times are equal, rowid decides which is newer.
    const { changes } = await owner.db.exec(
      `DELETE FROM ghost_cards WHERE call_id IN (SELECT call_id FROM ghost_cards
       ORDER BY updated_at DESC, rowid DESC LIMIT -1 OFFSET ?)`,
      [MAX_CARD_ROWS],
    )
    return changes
  }

  return {
    /** False where a card of another plug-in stands. */
    async upsertGhostCard({ id, ghostKey, sessionId, html, height }: CardRow): Promise<boolean> {
      // The WHERE at the end lets only the same plug-in overwrite its card. For another one the
      // statement changes no row, which is how false comes about.
      const { changes } = await owner.db.exec(
        `INSERT INTO ghost_cards (call_id, ghost_id, session_id, html, height, v, updated_at) VALUES (?, ?, ?, ?, ?, 1, ?)
         ON CONFLICT (call_id) DO UPDATE SET html = excluded.html, height = excluded.height, v = excluded.v,
         updated_at = excluded.updated_at WHERE ghost_id = excluded.ghost_id`,
        [id, ghostKey, sessionId, html, height, now()],
      )
      // Refused writes count as well. Between two prunings the table may exceed its limit by a few
      // rows.
      if (++written % PRUNE_EVERY === 0) await pruneGhostCards()
      return changes > 0
    },
    pruneGhostCards,
    // An unchanged height writes nothing.
    keepHeight: (id: string, height: number) =>
      owner.db.exec('UPDATE ghost_cards SET height = ? WHERE call_id = ? AND height <> ?', [height, id, height]),
    find: (id: string) => owner.db.queryOne<CardRow>(`SELECT ${COLUMNS} FROM ghost_cards WHERE call_id = ?`, [id]),
    listOf: (sessionId: string) =>
      owner.db.query<CardRow>(`SELECT ${COLUMNS} FROM ghost_cards WHERE session_id = ? ORDER BY updated_at`, [
        sessionId,
      ]),
  }
}
