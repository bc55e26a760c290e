import fs from 'node:fs'
import path from 'node:path'
import type { Database } from 'better-sqlite3'
import { hasTable, openWithPragmas } from '../../src/main/localDb/dbConnection'
import { rebuildFts } from '../../src/main/localDb/search'

const WORDS =
  'the a to of and in is it for that on with this as be test file fix error when run code build function value change branch commit server request data table column index page button window parser token cache queue worker signal timer folder'.split(
    ' ',
  )
const DAY_MS = 86_400_000

/**
 * Writes so many sessions past the app, the newest first: session 7 has the id "s7" and its message 3 the client id "s7-3".
 * They belong to 24 projects in turn and to all agents; every fifth is archived, and each is two hours older than the last.
 */
export function writeSessions(home: string, count: number, messagesEach: number): void {
  const connection = openDatabase(home)
  const addSession = connection.prepare(
    `INSERT INTO sessions (id, title, status, working_dir, agent_kind, created_at, updated_at, user_send_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const addMessage = connection.prepare(
    `INSERT INTO messages (id, session_id, client_id, role, content, agent_kind, created_at)
     VALUES (?, ?, ?, ?, ?, 'cc', ?)`,
  )
  const text = sentences(1)
  // To index a million messages at the end takes a fraction of the time.
  connection.exec('DROP TRIGGER temp.messages_fts_insert_cjk')
  connection.transaction(() => {
    for (let session = count - 1; session >= 0; session--) {
      const id = `s${session}`
      const end = Date.now() - (session * DAY_MS) / 12 - 60_000
      const agent = ['cc', 'codex', 'pi'][session % 3]
      const folder = `/work/project-${session % 24}`
      addSession.run(
        id,
        `Task ${session} ${text(4)}`,
        session % 5 === 4 ? 'archived' : 'active',
        folder,
        agent,
        end,
        end,
        end,
      )
      for (let place = 0; place < messagesEach; place++) {
        const isUser = place % 2 === 0
        const content = isUser ? JSON.stringify({ text: text(12), images: [], files: [] }) : text(60)
        addMessage.run(
          `${id}-${place}`,
          id,
          `${id}-${place}`,
          isUser ? 'user' : 'assistant',
          content,
          end - 1000 * (messagesEach - place),
        )
      }
    }
    rebuildFts(connection)
  })()
  connection.close()
}

/** One more, without messages. */
export function addSession(home: string, id: string): void {
  const connection = openDatabase(home)
  const now = Date.now()
  connection
    .prepare('INSERT INTO sessions (id, title, working_dir, created_at, updated_at) VALUES (?, ?, ?, ?, ?)')
    .run(id, id, '/work/long', now, now)
  connection.close()
}

/** A turn in which the agent speaks between its steps, which the conversation folds up. */
export function writeWorkingTurn(home: string, sessionId: string, interim: string): void {
  const connection = openDatabase(home)
  const insert = connection.prepare(
    `INSERT INTO messages (id, session_id, client_id, role, content, tool_use_id, agent_kind, created_at)
     VALUES (?, ?, ?, ?, ?, ?, 'cc', ?)`,
  )
  const call = (toolUseId: string) =>
    JSON.stringify({ toolUseId, toolName: 'Bash', input: { command: `make ${toolUseId}`, description: toolUseId } })
  const messages = [
    ['user', JSON.stringify({ text: 'Make it', images: [], files: [] }), null],
    ['tool_use', call('first'), 'first'],
    ['tool_result', 'made', 'first'],
    ['assistant', interim, null],
    ['tool_use', call('second'), 'second'],
    ['tool_result', 'made', 'second'],
    ['assistant', 'It is made.', null],
  ] as const
  for (const [place, [role, content, toolUseId]] of messages.entries()) {
    const id = `${sessionId}-work-${place}`
    insert.run(id, sessionId, id, role, content, toolUseId, Date.now() - 1000 * (messages.length - place))
  }
  connection.close()
}

/** Puts words of its own into one of these messages. */
export function rewriteMessage(home: string, clientId: string, content: string): void {
  const connection = openDatabase(home)
  connection.prepare('UPDATE messages SET content = ? WHERE client_id = ?').run(content, clientId)
  connection.close()
}

/** A window can stand before the app has made its tables. */
function openDatabase(home: string): Database {
  const file = path.join(home, 'data/marnu-local.db')
  for (let tries = 0; tries < 600; tries++) {
    if (fs.existsSync(file)) {
      const connection = openWithPragmas(file)
      // The last one that the first start makes.
      if (hasTable(connection, 'spending')) return connection
      connection.close()
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50)
  }
  throw new Error('the app has made no database')
}

/** Always the same words, the first of the list far more often than the last, as in any language. */
function sentences(seed: number) {
  let state = seed
  const random = () => {
    state = (state * 48271) % 2147483647
    return state / 2147483647
  }
  return (count: number) =>
    Array.from({ length: count }, () => WORDS[Math.floor(random() ** 2 * WORDS.length)] ?? '').join(' ')
}
