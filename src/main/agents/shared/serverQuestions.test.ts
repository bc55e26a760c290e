/*
 * Plays the user from a script and checks what `askForServer` makes of it. Each round of the
 * script maps field ids to typed text, and a real `PendingInteractions` hands every request to a
 * resolver that answers from the round due. A refused value brings up another request, so the
 * number of recorded requests shows how often the user was asked. Once the script runs out, the
 * resolver denies or dismisses, which ends the exchange.
 */
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { createHostTexts } from '../../foundation/hostTexts'
import { createLogger } from '../../foundation/logger'
import { PendingInteractions } from './pendingInteractions'
import { askForServer, type ServerQuestion } from './serverQuestions'

/** Answers each field by its name, round by round. A field without an answer is skipped. */
async function ask(question: Partial<ServerQuestion>, rounds: readonly Readonly<Record<string, string>>[]) {
  const interactions = new PendingInteractions({ log: createLogger('test'), onDismissed: () => {} })
  const asked: InteractionRequest[] = []
  const opened: string[] = []
  interactions.setResolver(async (request) => {
    // Read before the push: the count of earlier requests is the index of this round.
    const given = rounds[asked.length]
    asked.push(request)
    // For a page, a round stands for consent even when it is empty; no round is a refusal.
    if (request.kind === 'permission') return { kind: 'permission', behavior: given ? 'allow' : 'deny' }
    if (request.kind !== 'ask_user_question' || !given)
      return { kind: 'ask_user_question', answers: {}, dismissed: true }
    // Answers go back under the text of the question, not its id, because `askForValues` looks
    // them up by that text.
    const answers = request.questions.map(({ id = '', question: text }) => [text, given[id] ?? ''] as const)
    return { kind: 'ask_user_question', answers: Object.fromEntries(answers.filter(([, answer]) => answer)) }
  })
  // `push` returns the new length, so a page counts as opened as soon as it is recorded.
  const openAddress = async (address: string) => opened.push(address) > 0
  const context = { interactions, text: createHostTexts().t, openAddress }
  const answer = await askForServer(context, { requestId: 'r', serverName: 'own', message: 'Which one?', ...question })
  const texts = asked.map((request) =>
    request.kind === 'ask_user_question' ? request.questions.map((one) => one.question) : [request.kind],
  )
  return { answer, texts, opened }
}

const colour = { type: 'string', title: 'Colour', enum: ['r', 'g'], enumNames: ['red', 'green'] }

// Each row holds a schema, what is typed round by round, and the value in the end. Only the last
// text fits: for the integer, "many" is no number, "1.5" is not whole and "0" is below the
// minimum, so 7 comes in the fourth round.
it.each([
  [colour, ['red'], 'r'],
  [colour, ['blue', 'green'], 'g'],
  [{ type: 'integer', minimum: 1 }, ['many', '1.5', '0', '7'], 7],
  [{ type: 'number' }, ['1,5'], 1.5],
  [{ type: 'boolean' }, ['maybe', 'false'], false],
  [{ type: 'string', format: 'email' }, ['ann', 'ann@home'], 'ann@home'],
  [{ type: 'string', format: 'date' }, ['soon', '2027-01-31'], '2027-01-31'],
  [{ type: 'string', minLength: 2 }, ['a', 'ab'], 'ab'],
  [{ type: 'array', items: colour }, ['red, blue', 'red, green'], ['r', 'g']],
])('a server gets a value that it can take: %j', async (schema, typed, value) => {
  const requestedSchema = { properties: { field: schema }, required: ['field'] }
  const { answer, texts } = await ask(
    { requestedSchema },
    typed.map((field) => ({ field })),
  )
  // The number of requests proves that each earlier text was refused and asked for again.
  expect([answer, texts.length]).toEqual([{ action: 'accept', content: { field: value } }, typed.length])
})

it('the user reads who asks for what, and may leave out what need not be there', async () => {
  const name = { type: 'string', description: 'A name' }
  const properties = { first: { ...name, title: 'Name' }, last: { ...name, title: 'Name' }, size: { default: 3 } }
  const requestedSchema = { properties, required: ['first'] }
  // Round one leaves out `first`, which is required, and `size`, which falls back to its default
  // of 3. So round two asks for `first` alone, while "Smith" is kept from round one.
  const { answer, texts } = await ask({ requestedSchema }, [{ last: 'Smith' }, { first: 'Ann' }])
  expect(answer).toEqual({ action: 'accept', content: { first: 'Ann', last: 'Smith', size: 3 } })
  expect(texts).toEqual([
    ['own: Which one?\nName: A name', 'Name: A name (optional)', 'size (without an answer: 3)'],
    ['own: Which one?\nName: A name'],
  ])
  // Dismissing the very first round is a decline; in a later round it would be a cancel.
  expect((await ask({ requestedSchema }, [])).answer).toEqual({ action: 'decline' })
})

it('a page is opened only for a user who wants it', async () => {
  const url = 'https://sign-in.test/'
  expect(await ask({ url }, [{}])).toMatchObject({ answer: { action: 'accept' }, opened: [url] })
  expect(await ask({ url }, [])).toMatchObject({ answer: { action: 'decline' }, opened: [] })
})
