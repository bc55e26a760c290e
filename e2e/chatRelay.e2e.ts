import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { freshHome, startApp, until } from './support/app'
import { bash, openSession } from './support/conversation'
import { modelServer, type Rule } from './support/modelServer'
import { notingBrowser } from './support/notingBrowser'
import { signIn } from './support/signIn'

type Bridge = { readonly hostBridge: HostBridge }

/** An account whose cloud has relays, with a model and a folder that the user has chosen for them. */
async function begin(rules: readonly Rule[]) {
  const cloud = await startCloud()
  cloud.state.addPerson('ada@example.com', { name: 'Ada' })
  cloud.chatRelays.offer()
  const model = await modelServer(rules)
  onTestFinished(async () => {
    await cloud.close()
    await model.close()
  })
  const home = freshHome()
  const browser = notingBrowser(home)
  const env = { ...cloud.environment(), ...browser.env }
  const app = await startApp({ home, env })
  const { page } = app
  const isOffered = () => page.evaluate(() => (globalThis as unknown as Bridge).hostBridge.hookControl.isOffered())
  // Who works without an account has none.
  expect(await isOffered()).toBe(false)
  await signIn(page, cloud, 'ada@example.com')
  const folder = await openSession(app, model)
  await page.evaluate(async (chosen) => {
    await (globalThis as unknown as Bridge).hostBridge.hookControl.addWorkspace(chosen)
    location.hash = '#/settings?tab=im-bot'
  }, folder)
  return { cloud, model, home, env, app, page, folder, openedPage: browser.openedAddress }
}

test('a task from Slack, from the binding to the answer, with a command that waits for the desk, and a kill', async () => {
  const { cloud, model, page, folder, openedPage, app, home, env } = await begin([
    // After the kill the agent can hear of the long work again, with the next task.
    { user: 'How is the air', answer: { text: 'The air is **clear**.' } },
    { user: 'Work long', answer: { text: ['Half of it', ' and more'], until: () => false } },
    { toolResult: 'made', answer: { text: 'There it is: ![the file](made.txt)' } },
    bash('Make a file', 'touch made.txt && echo made'),
  ])
  const { slack } = cloud.chatRelays
  await page.getByRole('switch', { name: 'Slack' }).click()
  await page.getByRole('button', { name: 'Open the page' }).click()
  expect(await openedPage()).toContain('https://slack.com/oauth/v2/authorize')
  slack.confirm('Acme')
  await page.getByText('Acme').waitFor()

  const endOf = (requestId: string) =>
    until('the end of the turn', async () => slack.of('turn.end').find((end) => end.requestId === requestId), 60_000)
  const first = slack.dispatch({
    ...{ prompt: 'How is the air?', workspace: 'project' },
    source: { userText: 'How is the air?', sender: { name: 'Ada' } },
  })
  expect(await endOf(first)).toMatchObject({ status: 'done', finalText: 'The air is **clear**.', errorMessage: null })
  const [ack] = slack.of('task.ack')
  expect(ack).toMatchObject({ requestId: first, result: 'accepted' })

  const second = slack.dispatch({ prompt: 'Make a file', sessionId: ack?.sessionId ?? '' })
  await until('the question', async () => [...slack.shown.values()].some(({ buttons }) => buttons.length))
  // Whoever has the relay could press it as well.
  expect(slack.press('Allow')).toBe(false)
  expect(fs.existsSync(path.join(folder, 'made.txt'))).toBe(false)
  await page.evaluate((id) => {
    location.hash = `#/cc-agent/${id}`
  }, ack?.sessionId)
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  // The relay takes no files.
  const finalText = 'There it is: the file\n\nmade.txt could not be sent.'
  expect(await endOf(second)).toMatchObject({ status: 'done', finalText })
  expect(fs.existsSync(path.join(folder, 'made.txt'))).toBe(true)
  expect(slack.broken).toEqual([])

  await page.getByText('Ada · Slack').waitFor()
  const long = slack.dispatch({ prompt: 'Work long', sessionId: ack?.sessionId ?? '' })
  await until('the turn', async () => model.requests.some(({ body }) => JSON.stringify(body).includes('Work long')))
  app.host.kill('SIGKILL')
  await until('the end of the connection', async () => !slack.isConnected())
  await startApp({ home, env })
  await until('the relay', async () => slack.isConnected())
  expect(await endOf(long)).toMatchObject({
    status: 'aborted',
    finalText: expect.stringContaining('ended in the middle'),
  })
  const next = slack.dispatch({ prompt: 'How is the air?', sessionId: ack?.sessionId ?? '' })
  expect(await endOf(next)).toMatchObject({ status: 'done', finalText: expect.stringContaining('clear') })
  // What the relay sends again has its answer, and runs no second time.
  slack.dispatch({ requestId: first, prompt: 'How is the air?', workspace: 'project' })
  const ends = await until('the answer again', async () => {
    const found = slack.of('turn.end').filter(({ requestId }) => requestId === first)
    return found.length > 1 && found
  })
  expect(ends.map(({ finalText }) => finalText)).toEqual(Array(ends.length).fill('The air is **clear**.'))
})

test('Telegram and X reach what was chosen for them, and nothing else', async () => {
  const key = 'sk-ant-abcdefghijklmnop123456'
  let isOver = false
  const { cloud, page, folder, openedPage, home, model } = await begin([
    { toolResult: /created|updated/i, answer: { text: 'Written.' } },
    { user: 'Tell all', answer: { text: `The key is ${key}.` } },
    // The agent hears of the failed one again.
    { user: 'Now again', answer: { text: 'Better.' } },
    { user: 'Fail', answer: { status: 400, error: 'This model is out of order' } },
    { user: 'Work long', answer: { text: ['At it', ' still'], until: () => isOver } },
  ])
  const { telegram, x } = cloud.chatRelays
  for (const relay of [telegram, x]) {
    await page.getByRole('switch', { name: relay === x ? 'X' : 'Telegram bot of Marnu', exact: true }).click()
    await page.getByRole('button', { name: 'Open the page' }).click()
    await until('the page', async () => (await openedPage()).includes(relay === x ? 'https://x.com/' : 'https://t.me/'))
    relay.confirm(relay.provider)
    await page
      .getByRole('button', { name: 'Disconnect' })
      .nth(relay === x ? 1 : 0)
      .waitFor()
  }
  const endOf = (relay: typeof x | typeof telegram, requestId: string) =>
    until('the end', async () => relay.of('turn.end').find((end) => end.requestId === requestId), 60_000)
  const refusalOf = (relay: typeof x | typeof telegram, requestId: string) =>
    until('the refusal', async () => relay.of('task.ack').find((ack) => ack.requestId === requestId)?.reason)

  expect(await refusalOf(x, x.dispatch({ prompt: 'Tell all', workspace: 'project' }))).toBe('unknown-workspace')
  expect(await endOf(x, x.dispatch({ prompt: 'Tell all', workspace: 'chat' }))).toMatchObject({
    ...{ status: 'done', finalText: expect.not.stringContaining(key) },
  })

  const elsewhere = await page.evaluate(async (workingDir) => {
    const { maker } = (globalThis as unknown as Bridge).hostBridge
    const options = { agentKind: 'claude-code', workspaceKind: 'project', effort: null, permissionMode: 'ask' } as const
    return (await maker.createSession({ ...options, workingDir, model: 'scripted-model' })).sessionId
  }, home)
  expect(await refusalOf(telegram, telegram.dispatch({ prompt: 'Hi', sessionId: elsewhere }))).toBe('session-unusable')

  // What can be chosen in the chat has names, and no places.
  const answerTo = async (query: Parameters<typeof telegram.send<'query.request'>>[1]) => {
    telegram.send('query.request', query)
    return until('the answer', async () =>
      telegram.of('query.response').find(({ queryId }) => queryId === query.queryId),
    )
  }
  expect(await answerTo({ queryId: 'q1', kind: 'workspaces' })).toMatchObject({ workspaces: ['chat', 'project'] })
  expect(await answerTo({ queryId: 'q2', kind: 'models' })).toMatchObject({
    agents: expect.arrayContaining([{ agentKind: 'claude-code', models: expect.any(Array) }]),
  })
  const { sessions = [] } = await answerTo({ queryId: 'q3', kind: 'sessions' })
  expect(sessions).toMatchObject([{ workspace: 'project' }])
  const lane = { previousExternalKey: 'telegram:dm:lane', externalKey: 'telegram:dm:lane:g1', workspace: 'project' }
  const { sessionId } = await answerTo({ queryId: 'q4', kind: 'session-new', sessionNew: lane })
  const inNew = telegram.dispatch({ prompt: 'Hi', externalKey: lane.externalKey, workspace: 'project' })
  expect(await endOf(telegram, inNew)).toMatchObject({ sessionId, finalText: 'ok' })

  // A change of a file there can be allowed in the chat.
  const [file, hook] = ['notes.txt', '.git/hooks/pre-commit'].map((name) => path.join(folder, name))
  const write = (user: string, file_path = ''): Rule => ({
    user,
    answer: { toolCalls: [{ name: 'Write', input: { file_path, content: 'Hi' } }] },
  })
  model.script(write('Write notes', file), write('Write a hook', hook))
  const task = { workspace: 'project', options: { permissionMode: 'bypassPermissions' } }
  const written = telegram.dispatch({ ...task, prompt: 'Write notes' })
  await until('the card', async () => telegram.press('Allow'))
  expect(await endOf(telegram, written)).toMatchObject({ finalText: 'Written.' })
  expect(fs.readFileSync(file ?? '', 'utf8')).toBe('Hi')
  const hooked = telegram.dispatch({ ...task, prompt: 'Write a hook' })
  await until('the card', async () => [...telegram.shown.values()].some(({ buttons }) => buttons.length))
  expect(telegram.press('Allow')).toBe(false)
  expect(telegram.press('Deny')).toBe(true)
  await endOf(telegram, hooked)
  expect(fs.existsSync(hook ?? '')).toBe(false)

  // What waits can be taken back, and what runs stopped.
  const long = telegram.dispatch({ ...task, prompt: 'Work long' })
  await until('the turn', async () => model.requests.some(({ body }) => JSON.stringify(body).includes('Work long')))
  await until('what it is doing', async () => [...telegram.shown.values()].some(({ text }) => text.includes('still')))
  const waiting = telegram.dispatch({ ...task, prompt: 'And then' })
  await until('its place', async () => telegram.of('task.ack').some(({ result }) => result === 'queued'))
  telegram.send('task.cancel', { requestId: waiting })
  expect(await endOf(telegram, waiting)).toMatchObject({ status: 'cancelled', finalText: '' })
  telegram.send('task.cancel', { requestId: long })
  expect(await endOf(telegram, long)).toMatchObject({ status: 'aborted' })
  await until('the chat to hold the answer alone', async () =>
    [...telegram.shown.values()].every(({ text }) => !text.includes('still')),
  )
  isOver = true
  expect(await endOf(telegram, telegram.dispatch({ ...task, prompt: 'Go on' }))).toMatchObject({ status: 'done' })
  const failed = await endOf(telegram, telegram.dispatch({ ...task, prompt: 'Fail' }))
  expect(failed).toMatchObject({ status: 'error', errorMessage: expect.stringContaining('out of order') })
  expect(await endOf(telegram, telegram.dispatch({ ...task, prompt: 'Now again' }))).toMatchObject({
    finalText: 'Better.',
  })
  expect([...x.broken, ...telegram.broken]).toEqual([])
})
