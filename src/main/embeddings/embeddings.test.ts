/*
 * Runs the embedder on a test database with the vector extension loaded and a fake service behind
 * its fetch. Tests store messages with say, mostly announce them with noteTurn, and then wait for
 * the rows in embedding_jobs, because the embedding goes on in the background. What reached the
 * service is read from sent. Opening another embedder on the same database plays a restart of the
 * app.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { addMessage, addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { loadSqliteVec } from '../localDb/vectorExtension'
import { resolveSqliteVecPath } from '../localDb/vectorExtensionPath'
import { createChatHistoryEmbedder } from './index'
import { DIM } from './limits'

/**
 * The position of the first pattern that matches is the axis of the text's vector: cars lie on 0,
 * gardens on 1, money on 2.
 */
const MEANINGS = [/car|vehicle/, /garden|plants/, /tax|money/]

let database: TestDatabase
let sent: string[][]
/** Answers instead of the service, once. */
let trouble: Response[]
const embedders: ReturnType<typeof createChatHistoryEmbedder>[] = []

beforeEach(async () => {
  database = await createTestDatabase()
  loadSqliteVec(database.connection, resolveSqliteVecPath())
  sent = []
  trouble = []
  for (const id of ['cars', 'plants', 'old']) addSession(database.connection, id)
})
afterEach(async () => {
  vi.useRealTimers()
  // The embedders stop before the database closes, as their work still uses it. splice(0) also
  // empties the list for the next test.
  await Promise.all(embedders.splice(0).map((embedder) => embedder.stop()))
  database.close()
})

function open() {
  // Without vecAvailable the embedder's start gives up and nothing is embedded. All else comes
  // from the client through the prototype.
  const db = Object.create(database.client, { vecAvailable: { value: true } })
  const embedder = createChatHistoryEmbedder(
    { db, isCurrent: () => true, push: () => undefined },
    {
      baseUrl: new URL('http://127.0.0.1:1/v1/'),
      apiKey: 'key',
      async fetch(_address, init) {
        const { input } = JSON.parse(String(init?.body)) as { input: string[] }
        sent.push(input)
        const answer = trouble.shift()
        if (answer) return answer
        const data = input.map((text, index) => {
          const meaning = MEANINGS.findIndex((words) => words.test(text))
          // A single 1 among zeros puts different meanings at right angles, with a likeness of 0.
          // No match gives -1, and (-1 + 1024) % 1024 is 1023, an axis apart from those of the
          // meanings.
          const embedding = Array.from({ length: DIM }, (_, at) => Number(at === (meaning + DIM) % DIM))
          return { index, embedding }
        })
        return Response.json({ data })
      },
    },
  )
  embedders.push(embedder)
  return embedder
}

/**
 * One millisecond ahead, so that a message doesn't fall before a cutoff taken just earlier.
 */
const say = (session: string, id: string, content: string, columns = {}) =>
  addMessage(database.connection, session, id, { content, created_at: Date.now() + 1, ...columns })
const jobs = () => database.connection.prepare('SELECT source_id, status, attempts FROM embedding_jobs').raw().all()
const scope = { sessionStatuses: ['active'], sessionCondition: "sessions.source = 'desktop'" }
const find = async (embedder: ReturnType<typeof open>, query: string) =>
  (await embedder.find(query, scope, 10)).map(({ sessionId, id }) => `${sessionId}/${id}`)

test('what is said from now on is found by its meaning', async () => {
  say('old', 'before', 'my car broke down', { created_at: 1 })
  const embedder = open()
  // Waits until the start has stored the cutoff, so that what follows is said after it.
  await embedder.noteTurn('cars')
  say('cars', 'a', JSON.stringify({ text: 'the vehicle needs new tyres', files: [] }))
  say('cars', 'tool', 'car car car', { role: 'tool_use' })
  say('plants', 'b', 'water the garden', { role: 'assistant' })
  say('plants', 'taken back', 'sell the car', { rewind_at: 5 })
  say('plants', 'silent', ' ')
  await embedder.noteTurn('cars')
  await embedder.noteTurn('plants')
  await vi.waitFor(() =>
    expect(jobs()).toEqual([
      ['a', 'done', 0],
      ['b', 'done', 0],
      ['silent', 'failed', 1],
    ]),
  )
  expect(await find(embedder, 'my car')).toEqual(['cars/a'])
  expect(await find(embedder, 'plants')).toEqual(['plants/b'])
  // No message lies on the axis of money: a distance of 1 is over the limit of 0.55.
  expect(await find(embedder, 'money')).toEqual([])
  await find(embedder, 'my car')
  expect(sent.flat().filter((text) => text === 'my car')).toHaveLength(1)
  expect(sent.flat().join()).not.toMatch(/broke|sell|"files"/)
})

test('a service in trouble gets the texts again later, one that refuses the key none', async () => {
  trouble = [new Response('busy', { status: 503 })]
  const embedder = open()
  await embedder.noteTurn('cars')
  say('cars', 'a', 'a car')
  await embedder.noteTurn('cars')
  await vi.waitFor(() => expect(jobs()).toEqual([['a', 'pending', 1]]))

  trouble = [new Response('who are you?', { status: 401 })]
  database.connection.exec('UPDATE embedding_jobs SET scheduled_at = 0')
  say('cars', 'b', 'a vehicle')
  await embedder.noteTurn('cars')
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  say('cars', 'c', 'another car')
  await embedder.noteTurn('cars')
  // There is no change to wait for, so a wrong request gets 50 ms to show up.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(sent).toHaveLength(2)
  // The refused key has cost no job an attempt: 'a' keeps the 1 from the 503.
  expect(jobs()).toEqual([
    ['a', 'pending', 1],
    ['b', 'pending', 0],
    ['c', 'pending', 0],
  ])
})

test('one text that the service does not take costs no other', async () => {
  const refused = () => new Response('too long', { status: 413 })
  // The first refusal meets the texts together and fails none of them; the second makes 'a' alone
  // fail.
  trouble = [refused(), refused()]
  const embedder = open()
  await embedder.noteTurn('cars')
  for (const id of ['a', 'b', 'c']) say('cars', id, 'a car')
  await embedder.noteTurn('cars')
  await vi.waitFor(() =>
    expect(jobs()).toEqual([
      ['a', 'failed', 1],
      ['b', 'done', 0],
      ['c', 'done', 0],
    ]),
  )
})

test('what the end of the app has cut off is caught up on, but nothing of a deleted session is sent', async () => {
  await open().revoke()
  // A cutoff that is already there plays an earlier run. Had the start set it itself, it would
  // have noted the latest message as looked at and passed over both.
  database.connection.exec("INSERT INTO embedding_meta (key, value) VALUES ('chat.cutoff', '1')")
  database.connection.exec(`UPDATE sessions SET updated_at = ${Date.now()}`)
  say('cars', 'left', 'a car')
  say('plants', 'deleted', 'a garden')
  open()
  const states = () => jobs().map((job) => (job as unknown[])[1])
  await vi.waitFor(() => expect(states()).toEqual(['done', 'done']))
  database.connection.exec("UPDATE sessions SET status = 'deleted' WHERE id = 'plants'")
  database.connection.exec("UPDATE embedding_jobs SET status = 'pending', scheduled_at = 0")
  sent = []
  open()
  await vi.waitFor(() => expect(states().toSorted()).toEqual(['done', 'failed']))
  expect(sent).toEqual([['a car']])
})

test('a start goes on where the last one has looked, unless the messages have moved', async () => {
  await open().noteTurn('cars')
  const restart = async () => {
    const embedder = open()
    // Waits until the start has caught up, and queues nothing itself, as 'old' has no messages.
    await embedder.noteTurn('old')
    return jobs().map((job) => (job as unknown[])[0])
  }
  for (const id of ['a', 'b', 'c']) say('cars', id, 'a car')
  expect(await restart()).toEqual(['a', 'b', 'c'])
  // Without their jobs, only the noted place keeps 'a' to 'c' from being queued again.
  database.connection.exec('DELETE FROM embedding_jobs')
  say('plants', 'd', 'a garden')
  expect(await restart()).toEqual(['d'])
  // Whatever comes after the last one was removed takes its place.
  database.connection.exec("DELETE FROM messages WHERE id = 'd'")
  // Now 'e' has the row of 'd', so the note doesn't match and the search begins at the first
  // message. 'a' to 'c' come back too, hence arrayContaining.
  say('plants', 'e', 'a garden')
  expect(await restart()).toEqual(expect.arrayContaining(['e']))
})

test('what was said while it was not allowed is never sent', async () => {
  const first = open()
  await first.noteTurn('cars')
  await first.revoke()
  say('cars', 'private', 'a secret car', { created_at: Date.now() })
  // A message from the same millisecond as the cutoff would be let in, so the new cutoff has to be
  // later.
  await new Promise((resolve) => setTimeout(resolve, 5))
  const second = open()
  await second.noteTurn('cars')
  expect(jobs()).toEqual([])
})
