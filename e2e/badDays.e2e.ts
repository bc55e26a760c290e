import fs from 'node:fs'
import { expect, test } from 'vitest'
import { agentOf } from './support/agentProcess'
import { freshHome, startApp, until } from './support/app'
import { bash, idle, openSession, say, transcript } from './support/conversation'
import { type Answer, modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

// Whatever goes wrong in a turn: no message is lost or doubled, no session is stuck, and a line says what happened.

const openApp = sharedApp()
const words = (count: number, word = 'word') => Array.from({ length: count }, (_, index) => `${word}${index} `)

test.each<[string, Answer, RegExp]>([
  ['a refused key', { status: 401, error: 'invalid x-api-key' }, /does not accept the key/],
  [
    'a model that does not exist',
    { status: 404, error: 'model: scripted-model not found' },
    /does not offer this model/,
  ],
])('%s is told in the chat, and the message can be tried again', async (_, answer, told) => {
  const model = await modelServer([{ user: 'try this', answer }])
  const app = await openApp()
  await openSession(app, model, ownFolder(app))
  await say(app.page, 'try this')
  await app.page.getByRole('alert').filter({ hasText: told }).waitFor()
  await idle(app.page)
  expect(await app.page.getByText(told).count()).toBe(1)
  model.script({ user: 'try this', answer: { text: 'Now it works.' } })
  await app.page.getByRole('button', { name: 'Try again' }).first().click()
  await app.page.getByText('Now it works.').waitFor()
  expect((await transcript(app.page)).filter(({ role }) => role === 'user')).toHaveLength(1)
  await model.close()
})

test.each<[string, Answer]>([
  ['an answer that breaks off', { text: words(12, 'half'), breakAfter: 8 }],
  ['a model that is overloaded', { status: 529, error: 'overloaded' }],
  ['a limit that is reached for a moment', { status: 429, error: 'slow down', headers: { 'retry-after': '1' } }],
])('%s heals by itself, and the answer stands there once', async (_, answer) => {
  const model = await modelServer([
    { user: 'be patient', times: 1, answer },
    { user: 'be patient', answer: { text: 'The whole answer.' } },
  ])
  const app = await openApp()
  await openSession(app, model, ownFolder(app))
  await say(app.page, 'be patient')
  await app.page.getByText('The whole answer.').waitFor({ timeout: 40_000 })
  await idle(app.page)
  const answers = (await transcript(app.page)).filter(({ role }) => role === 'assistant')
  expect(answers.map(({ content }) => content).join('\n')).toMatch(/The whole answer\.$/)
  expect(await app.page.getByText('The whole answer.').count()).toBe(1)
  await model.close()
})

test('an agent that is killed in mid-turn leaves a session that goes on', async () => {
  const model = await modelServer([
    { user: 'talk long', times: 1, answer: { text: words(400), delayMs: 50 } },
    { user: 'and now', answer: { text: 'Here I am again.' } },
  ])
  const app = await startApp()
  await openSession(app, model)
  await say(app.page, 'talk long')
  await app.page.getByText(/word5 /).waitFor()
  process.kill(agentOf(app), 'SIGKILL')
  await idle(app.page)
  await say(app.page, 'and now')
  await app.page.getByText('Here I am again.').waitFor()
  const texts = (await transcript(app.page)).map(({ content }) => content).join('\n')
  expect(texts).toMatch(/word5 /)
  await model.close()
})

test('a killed host loses neither the streamed text nor the two messages that wait', async () => {
  const home = freshHome()
  const model = await modelServer([
    { user: 'talk long', times: 1, answer: { text: words(600), delayMs: 50 } },
    { user: 'first waiting', answer: { text: 'answer to the first' } },
    { user: 'second waiting', answer: { text: 'answer to the second' } },
  ])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'talk long')
  await app.page.getByText(/word3 /).waitFor()
  await say(app.page, 'first waiting')
  await say(app.page, 'second waiting')
  await app.page.getByText(/word40 /).waitFor()
  await app.kill()

  const again = await startApp({ home })
  await again.page.getByText('talk long').first().click()
  await again.page
    .getByText(/word10 /)
    .first()
    .waitFor()
  const resume = again.page.getByRole('button', { name: 'Continue', exact: true })
  await until(
    'the waiting messages to go on',
    async () => {
      // It goes when the agent does.
      if (await resume.count())
        await resume
          .first()
          .click({ timeout: 2000 })
          .catch(() => {})
      return (await again.page.getByText('answer to the second').count()) > 0
    },
    40_000,
  )
  const users = (await transcript(again.page)).filter(({ role }) => role === 'user').map(({ content }) => content)
  expect(users.flatMap((content) => /first|second|long/.exec(content)?.[0] ?? [])).toEqual(['long', 'first', 'second'])
  await model.close()
})

test('the agent remembers a conversation after a restart, and a line says when it can not', async () => {
  const home = freshHome()
  const model = await modelServer([{ user: /./, answer: { text: 'I hear you.' } }])
  const known = () => JSON.stringify(model.requests.at(-1)?.body.messages ?? '')
  let app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'my name is Ada')
  await app.page.getByText('I hear you.').waitFor()
  await idle(app.page)
  await app.quit()

  app = await startApp({ home })
  await app.page.getByText('my name is Ada').first().click()
  await say(app.page, 'what is my name')
  await until('the question', async () => known().includes('what is my name'))
  expect(known()).toContain('my name is Ada')
  await idle(app.page)
  await app.quit()

  fs.rmSync(`${home}/.claude/projects`, { recursive: true })
  app = await startApp({ home })
  await app.page.getByText('my name is Ada').first().click()
  await say(app.page, 'and now')
  await until('the answer', async () => (await app.page.getByText('I hear you.').count()) === 3)
  await idle(app.page)
  const [asked, told, answered] = (await transcript(app.page)).slice(-3)
  expect([asked?.role, answered?.role]).toEqual(['user', 'assistant'])
  expect(told).toEqual({ role: 'error', content: expect.stringContaining('conversation_restarted') })
  await model.close()
})

test('a question is still there after the window was reloaded', async () => {
  const model = await modelServer([
    bash('write the file', 'echo yes > proof.txt'),
    { toolResult: /./, answer: { text: 'Written.' } },
  ])
  const app = await openApp()
  const folder = await openSession(app, model, ownFolder(app))
  await say(app.page, 'write the file')
  await app.page.getByRole('button', { name: 'Allow', exact: true }).waitFor()
  await app.page.reload()
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click()
  await app.page.getByText('Written.').waitFor()
  expect(fs.existsSync(`${folder}/proof.txt`)).toBe(true)
  await model.close()
})

test('a folder that has vanished is named, and the message waits for it', async () => {
  const model = await modelServer([{ user: 'work here', answer: { text: 'Done in the folder.' } }])
  const app = await openApp()
  const folder = await openSession(app, model, ownFolder(app))
  fs.rmSync(folder, { recursive: true })
  await say(app.page, 'work here')
  await app.page
    .getByText(/folder/i)
    .filter({ hasText: 'project' })
    .first()
    .waitFor()
  fs.mkdirSync(folder)
  await app.page.getByRole('button', { name: 'Try again' }).first().click()
  await app.page.getByText('Done in the folder.').waitFor()
  await model.close()
})

test('stop ends the turn, and what waits stays until the user goes on', async () => {
  const model = await modelServer([
    { user: 'talk long', answer: { text: words(600), delayMs: 50 } },
    { user: 'waiting', answer: { text: 'the waiting one' } },
  ])
  const app = await openApp()
  await openSession(app, model, ownFolder(app))
  await say(app.page, 'talk long')
  await app.page.getByText(/word3 /).waitFor()
  await say(app.page, 'waiting')
  await app.page.getByRole('button', { name: /^Stop/ }).click()
  const goOn = app.page.getByRole('button', { name: 'Continue', exact: true }).first()
  await goOn.waitFor()
  await idle(app.page)
  expect(await app.page.getByText('the waiting one').count()).toBe(0)
  await goOn.click()
  await app.page.getByText('the waiting one').waitFor()
  await model.close()
})
