/*
 * Holds the guide for authors of plug-ins against the running app. The messages in its examples
 * are read from the text, built into a plug-in and sent, and none may come back as unknown. The
 * same plug-in then makes a card, an unread mark and a task, and the test follows them to the
 * places where the user meets them. As the guide is read anew with each run, a message added to it
 * is tried without a change here, provided that it is written in a form that the patterns find.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, startApp } from './support/app'
import { openConversation, openSession, say } from './support/conversation'
import { installGhost } from './support/ghosts'
import { modelServer } from './support/modelServer'

/** What the app says to a plug-in, which answers something else. */
const HEARD = ['tool-call', 'event', 'hook', 'node-message', 'card-action']

/** Every message that the guide tells authors to send, without what would make it work. */
function messagesOfGuide(): readonly object[] {
  // Relative to the working directory, so the tests have to be started where `resources` lies.
  const guide = fs.readFileSync(path.resolve('resources/forge/guide.md'), 'utf8')
  // An `op` or `action` is taken along only if it directly follows the type: “type:
  // 'task-request', action: 'create'” gives both fields, while a type followed by anything else
  // gives the type alone.
  const sent = [...guide.matchAll(/\btype: '([\w-]+)'(?:, (op|action): '(\w+)')?/g)].flatMap(
    ([, type = '', key, name]) =>
      // The guide sends those of the Library through a function.
      [...HEARD, 'library-request'].includes(type) ? [] : { type, ...(key && { [key]: name }) },
  )
  // “library('list'” would become a library-request with the op “list”. The plain type is left out
  // above, because it would be sent without an op.
  const ofLibrary = [...guide.matchAll(/library\('(\w+)'/g)].map(([, op]) => ({ type: 'library-request', op }))
  return [...sent, ...ofLibrary]
}

/**
 * The messages become part of the source as JSON. They lack most of their fields, so a complaint
 * about something else counts as known; only answers that fit `unknown` are reported. An answer
 * without a message does not fit either.
 */
const LOGIC = (messages: readonly object[]) => `
  const tools = {
    async try_all() {
      const unknown = /The app knows no message|action must be one of|^op /
      const answers = await Promise.all(${JSON.stringify(messages)}.map(async (one) => [one, await marnu.send(one)]))
      return { unknown: answers.filter(([, answer]) => unknown.test(answer?.message)).map(([one]) => one) }
    },
    async add_entry({ text }, callId) {
      await marnu.send({ type: 'tool-card', callId, html: '<p>Noted: ' + text + '</p>' })
      await marnu.send({ type: 'badge-request', unread: true, summary: 'A new entry' })
      return marnu.send({ type: 'task-request', action: 'create', callId, title: 'Sort entries', prompt: 'sort them' })
    },
  }
  marnu.onHostMessage(async ({ type, callId, tool, args }) => {
    if (type !== 'tool-call') return
    await marnu.send({ type: 'tool-result', callId, ok: true, result: await tools[tool](args, callId) })
  })`

test('what the guide tells authors works: each message is known, and cards, dots and tasks reach the user', async () => {
  const home = freshHome()
  const messages = messagesOfGuide()
  // If the patterns found nothing, the plug-in would try nothing and report no unknown message,
  // and the test would pass without a meaning.
  expect(messages.length).toBeGreaterThan(15)
  const key = await installGhost(
    home,
    {
      ...{ id: 'diary', name: 'Field diary', card: {}, badge: true, library: true, agent: { tasks: true } },
      marnu: { image: ['generate'] },
      mainView: { html: 'view.html', title: 'Diary' },
      tools: ['try_all', 'add_entry'].map((name) => ({ name, description: name })),
    },
    { 'main.js': LOGIC(messages), 'view.html': '<h1>All entries</h1>' },
  )
  const call = (tool: string, args = {}) => ({
    toolCalls: [{ name: 'mcp__marnu__ghost_call', input: { ghost_id: 'diary', tool, args } }],
  })
  const model = await modelServer([
    { toolResult: /taskId/, answer: { text: 'It is noted.' } },
    { toolResult: /unknown/, answer: { text: 'All tried.' } },
    { user: 'try all', answer: call('try_all') },
    { user: 'a kingfisher', answer: call('add_entry', { text: 'a kingfisher' }) },
    { user: 'sort them', answer: { text: 'Sorted.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await openSession(app, model)
  const session = new URL(page.url()).hash
  const allow = () =>
    page
      .getByRole('button', { name: /^Allow/ })
      .first()
      .click({ timeout: 60_000 })
  await say(page, 'try all')
  await allow()
  await page.getByText('All tried.').waitFor({ timeout: 60_000 })
  // The tool result is JSON inside the JSON of the body, hence the backslashes before the quotes.
  // Requests without a result give undefined and are passed over; if none had one, the comparison
  // with “[]” would fail.
  const told = model.requests.map(({ body }) => /\\"unknown\\":(\[.*?\])\}/.exec(JSON.stringify(body))?.[1])
  expect(told.find((one) => one !== undefined)).toBe('[]')

  await say(page, 'a kingfisher')
  await allow()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('It is noted.').waitFor({ timeout: 60_000 })
  await page.getByRole('region', { name: 'Card of Field diary' }).frameLocator('iframe').getByText('Noted:').waitFor()
  await page.getByText('Asked Field diary: add entry').waitFor()

  const news = page.getByRole('link', { name: /^Diary something new/ })
  await news.click()
  await page.getByRole('main').frameLocator('iframe').getByRole('heading', { name: 'All entries' }).waitFor()
  // The name of this link includes “something new”, so it no longer matches once the view was
  // opened and the mark is gone.
  await news.waitFor({ state: 'detached' })

  await page.evaluate((hash) => (location.hash = hash), `#/plugins?plugin=${key}`)
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  // The answer to “sort them”, the prompt that add_entry gave to the task.
  await page.getByText('Sorted.').waitFor({ timeout: 60_000 })
  await openConversation(page, session)
  await model.close()
})
