import { SEARCHED_MESSAGE_ROLES } from '@marnu/maker-shared/messageRoles'
import type { Database } from 'better-sqlite3'

/** The indexed roles as an SQL list: the same one for the triggers and for a rebuild. */
const FTS_ROLE_WHITELIST = `(${SEARCHED_MESSAGE_ROLES.map((role) => `'${role}'`).join(', ')})`

const TRIGGERS = ['messages_fts_insert_cjk', 'messages_fts_update_cjk'] as const

// Triggers that call our functions can't be stored in the file: another program that writes to it would fail on them.
const TEMP_TRIGGERS_SQL = `
DROP TRIGGER IF EXISTS temp.messages_fts_insert_cjk;
DROP TRIGGER IF EXISTS temp.messages_fts_update_cjk;
CREATE TEMP TRIGGER messages_fts_insert_cjk AFTER INSERT ON main.messages
WHEN NEW.rewind_at IS NULL AND NEW.role IN ${FTS_ROLE_WHITELIST}
BEGIN
  INSERT OR IGNORE INTO messages_fts_rows (message_id) VALUES (NEW.id);
  INSERT OR REPLACE INTO messages_fts (rowid, message_id, session_id, role, content)
    SELECT fts_rowid, NEW.id, NEW.session_id, NEW.role, cjk_seg(message_search_text(NEW.role, NEW.content))
    FROM messages_fts_rows WHERE message_id = NEW.id;
END;
CREATE TEMP TRIGGER messages_fts_update_cjk
AFTER UPDATE OF id, session_id, role, content, rewind_at ON main.messages
WHEN OLD.id IS NOT NEW.id OR OLD.session_id IS NOT NEW.session_id OR OLD.role IS NOT NEW.role
  OR OLD.content IS NOT NEW.content OR OLD.rewind_at IS NOT NEW.rewind_at
BEGIN
  DELETE FROM messages_fts
    WHERE rowid = (SELECT fts_rowid FROM messages_fts_rows WHERE message_id = OLD.id);
  UPDATE messages_fts_rows SET message_id = NEW.id WHERE message_id = OLD.id AND OLD.id IS NOT NEW.id;
  INSERT OR IGNORE INTO messages_fts_rows (message_id)
    SELECT NEW.id WHERE NEW.rewind_at IS NULL AND NEW.role IN ${FTS_ROLE_WHITELIST};
  INSERT OR REPLACE INTO messages_fts (rowid, message_id, session_id, role, content)
    SELECT fts_rowid, NEW.id, NEW.session_id, NEW.role, cjk_seg(message_search_text(NEW.role, NEW.content))
    FROM messages_fts_rows
    WHERE message_id = NEW.id AND NEW.rewind_at IS NULL AND NEW.role IN ${FTS_ROLE_WHITELIST};
END;
`

/**
 * Makes sure that new messages get indexed. To be called again on the same connection after the migrations of a new
 * database, which has no index before them, and after `PRAGMA temp_store`, which drops every temporary trigger.
 */
export function ensureCjkFtsTempTriggersInstalled(connection: Database): void {
  if (!hasIndexTables(connection) || cjkFtsTempTriggersInstalled(connection)) return
  installCjkSegTempTriggers(connection)
  if (!cjkFtsTempTriggersInstalled(connection)) {
    throw new Error(
      'cjk_seg temp triggers failed to install after retry; refusing to start with a silently-unindexed messages table (#3841)',
    )
  }
}

export function installCjkSegTempTriggers(connection: Database): void {
  if (hasIndexTables(connection)) connection.exec(TEMP_TRIGGERS_SQL)
}

export function cjkFtsTempTriggersInstalled(connection: Database): boolean {
  const found = connection
    .prepare(`SELECT count(*) FROM sqlite_temp_master WHERE type = 'trigger' AND name IN (?, ?)`)
    .pluck()
    .get(...TRIGGERS)
  return found === TRIGGERS.length
}

function hasIndexTables(connection: Database): boolean {
  const found = connection
    .prepare(
      `SELECT count(*) FROM main.sqlite_master
       WHERE type = 'table' AND name IN ('messages', 'messages_fts', 'messages_fts_rows')`,
    )
    .pluck()
    .get()
  return found === 3
}

/** The one trigger that may be stored: it calls no function of ours. */
export function createMessagesFtsPersistentTriggers(connection: Database): void {
  connection.exec(`
    DROP TRIGGER IF EXISTS main.messages_fts_delete;
    CREATE TRIGGER main.messages_fts_delete AFTER DELETE ON messages BEGIN
      DELETE FROM messages_fts
        WHERE rowid = (SELECT fts_rowid FROM messages_fts_rows WHERE message_id = OLD.id);
      DELETE FROM messages_fts_rows WHERE message_id = OLD.id;
    END;
  `)
}

/** Builds the index anew from the messages. Every message gets a new row number, in the order of the messages. */
export function rebuildFts(connection: Database): void {
  connection.exec(`
    DROP TABLE IF EXISTS messages_fts;
    DELETE FROM messages_fts_rows;
    CREATE VIRTUAL TABLE messages_fts USING fts5(
      message_id UNINDEXED, session_id UNINDEXED, role UNINDEXED, content,
      tokenize = 'porter unicode61'
    );
    INSERT INTO messages_fts_rows (message_id)
      SELECT id FROM messages WHERE rewind_at IS NULL AND role IN ${FTS_ROLE_WHITELIST} ORDER BY rowid;
    INSERT INTO messages_fts (rowid, message_id, session_id, role, content)
      SELECT fts_rowid, id, session_id, role, cjk_seg(message_search_text(role, content))
      FROM messages_fts_rows JOIN messages ON messages.id = message_id ORDER BY fts_rowid;
  `)
}
