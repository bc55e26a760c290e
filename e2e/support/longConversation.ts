import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { openWithPragmas } from '../../src/main/localDb/dbConnection'

/** What each call of a tool in the conversation has answered ends like this. */
export const RESULT_END = 'the end of the result'

/**
 * Writes a conversation past the app, which reads it when the session is opened next. Message 7 has the client id
 * "<session>-7"; before every tenth one the agent has used a tool.
 */
export function writeConversation(home: string, sessionId: string, count: number): void {
  const connection = openWithPragmas(path.join(home, 'data/marnu-local.db'))
  const insert = connection.prepare(
    `INSERT INTO messages (id, session_id, client_id, role, content, tool_use_id, agent_kind, created_at)
     VALUES (?, ?, ?, ?, ?, ?, 'cc', ?)`,
  )
  const paragraph = 'This message has **some** words, a `piece of code` and a list:\n\n- one\n- two\n'
  const result = `${'A line that a tool has written.\n'.repeat(200)}${RESULT_END}`
  const begin = Date.now() - count * 1000
  const add = (time: number, role: string, content: string, clientId: string = randomUUID(), call?: string) =>
    insert.run(randomUUID(), sessionId, clientId, role, content, call ?? null, begin + time)
  connection.transaction(() => {
    for (let index = 0; index < count; index++) {
      const time = index * 1000
      const text = index === count - 1 ? 'the last message' : `message ${index}. ${paragraph}`
      const isUser = index % 2 === 0 && index < count - 1
      if (index % 10 === 9) {
        const toolUseId = `call-${index}`
        const input = { command: `make part-${index}`, description: `Make part ${index}` }
        add(time - 2, 'tool_use', JSON.stringify({ toolUseId, toolName: 'Bash', input }), undefined, toolUseId)
        add(time - 1, 'tool_result', result, undefined, toolUseId)
      }
      const content = isUser ? JSON.stringify({ text, images: [], files: [] }) : text
      add(time, isUser ? 'user' : 'assistant', content, `${sessionId}-${index}`)
    }
  })()
  connection.close()
}
