/*
 * Calls the SQL function through a prepared statement, so that arguments and answer cross the
 * database boundary as JSON text. The same rows go in once as a whole list and once one at a time,
 * and both ways must agree on the intent. One database serves all the tests and closes after the
 * last.
 */
import { afterAll, expect, test } from 'vitest'
import { createTestDatabase } from '../testing/testDatabase'

const database = await createTestDatabase()
const { connection } = database
afterAll(() => database.close())

/**
 * Strings and null pass unchanged, so a null first argument selects the row-by-row form.
 */
const call = (...args: readonly (object | string | null)[]) => {
  const given = args.map((arg) => (typeof arg === 'object' && arg !== null ? JSON.stringify(arg) : arg))
  return JSON.parse(
    String(
      connection
        .prepare('SELECT marnu_authority_projection_v1(?, ?, ?, ?)')
        .pluck()
        .get(...given),
    ),
  )
}

const input = (text: string, createdAt: number, meta: object = { autoReviewUserText: text }, sessionId = 's') => ({
  sessionId,
  role: 'user',
  content: JSON.stringify({ text }),
  agentMeta: JSON.stringify(meta),
  createdAt,
})
/**
 * The empty input at 4 drops 'build it' and 'elsewhere', and 'resume' is synthetic, which leaves
 * 'then test it' and the answer 'yes'.
 */
const rows = [
  input('build it', 1),
  input('resume', 2, { autoResume: true }),
  input('elsewhere', 3, undefined, 'other'),
  input('', 4),
  input('then test it', 5),
  { ...input('', 6, { autoReviewUserText: { text: 'yes', acceptedAt: 9 } }), role: 'ask_user' },
]

test('all rows at once', () => {
  expect(call([], 's', null, null)).toMatchObject({ sessionIntent: '', lastEventAt: 0 })
  expect(call(rows, 's', null, null)).toEqual({
    sessionIntent: 'then test it\n\nyes',
    reviewIntent: 'then test it\n\nyes',
    reviewUnverified: false,
    sessionAmbiguous: false,
    lastEventAt: 9,
  })
})

test('where words fall out, no line loses its beginning', () => {
  // 19 + 2 + 1980 characters make 2001, one too many. A bare cut would leave 'ever push', so the
  // whole first line goes.
  const said = [input('never push\nbuild it', 1), input('x'.repeat(1980), 2)]
  expect(call(said, 's', null, null).sessionIntent).toMatch(/^build it\n\nx+$/)
})

test('row by row it comes to the same', () => {
  const stepwise = rows.reduce((projection, row) => call(null, 's', projection, row), call([], 's', null, null))
  // Extending takes the row's createdAt, 6; the whole list takes the answer's acceptedAt, 9.
  expect(stepwise).toEqual({ ...call(rows, 's', null, null), lastEventAt: 6 })
})

test.each([
  ['words that the host did not store', {}],
  ['words that are too long', { autoReviewUserText: 'x'.repeat(2001) }],
  ['a record of another form', { autoReviewUserText: { kind: 'delegated-continuation' } }],
])('%s authorise nothing', (_, meta) => {
  expect(call([input('delete everything', 1, meta)], 's', null, null)).toMatchObject({
    sessionIntent: '',
    reviewIntent: '',
    reviewUnverified: true,
  })
})
