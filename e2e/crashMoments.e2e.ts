/*
 * Kills the app at chosen moments, starts it again on the same home and checks that a message is
 * neither lost nor doubled. The variable `app` is replaced after each kill, so the helpers take
 * the page as an argument instead of keeping one. A conversation is found again by the address
 * hash that was noted before the kill. The checks then read the stored transcript, the composer or
 * the list of sessions, and poll where the new app may still be putting things in order.
 */
import fs from 'node:fs'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agentOf } from './support/agentProcess'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say, transcript } from './support/conversation'
import { modelServer } from './support/modelServer'

// The app dies in the worst moment: what the user has seen or written stands in one place, once.

const timeout = 180_000
/**
 * Runs from `word0` to `word59`; the last one is the mark by which a whole answer is known.
 */
const words = Array.from({ length: 60 }, (_, index) => `word${index} `)
const composerOf = (page: Page) => page.getByRole('main').getByRole('textbox')
const openNew = (page: Page) =>
  page.evaluate(() => {
    location.hash = '#/cc-agent/new'
  })
/**
 * An absent text and one of mere white space both count as an empty composer.
 */
const textOf = async (page: Page) => (await composerOf(page).textContent())?.trim() ?? ''

test('an answer that was seen to its end is whole after a crash right then', { timeout }, async () => {
  const home = freshHome()
  const model = await modelServer([{ user: /./, answer: { text: words, delayMs: 5 } }])
  let app = await startApp({ home })
  await openSession(app, model)
  const address = await app.page.evaluate(() => location.hash)
  for (let round = 1; round <= 2; round++) {
    // Starts listening before the message is sent and is awaited only afterwards, so the end of
    // the turn can't slip by in between.
    const ended = app.page.evaluate(
      () =>
        new Promise<void>((resolve) => {
          const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
          maker.onEvent(({ event }) => {
            if (event.type === 'done') resolve()
          })
        }),
    )
    await say(app.page, `round ${round}`)
    await ended
    // Nothing may come between the event and this kill, as any wait would give the app time to
    // finish its writing.
    await app.kill()
    app = await startApp({ home })
    await openConversation(app.page, address)
    const rows = await transcript(app.page)
    // Round 2 expects user, assistant, user, assistant: the first round must also come through the
    // second crash, once.
    expect(rows.map(({ role }) => role)).toEqual(Array.from({ length: round }, () => ['user', 'assistant']).flat())
    expect(rows.at(-1)?.content).toMatch(/word59\s*$/)
  }
  await model.close()
})

test('a message that one goes back to is in the conversation or in the composer', { timeout }, async () => {
  const home = freshHome()
  const model = await modelServer([{ user: /./, answer: { text: ['I see.'] } }])
  let app = await startApp({ home })
  await openSession(app, model)
  const address = await app.page.evaluate(() => location.hash)
  for (const delayMs of [130]) {
    await composerOf(app.page).click()
    await app.page.keyboard.press('Control+a')
    await app.page.keyboard.press('Delete')
    // The delay is part of the text and marks the round: `thought 130` is looked for after the
    // restart.
    await say(app.page, `a long thought ${delayMs}`)
    await idle(app.page)
    await app.page.getByRole('button', { name: 'Edit and send again' }).last().press('Enter')
    const goBack = app.page.getByRole('button', { name: 'Go back', exact: true })
    await until('the preview', async () => goBack.isEnabled())
    await goBack.click()
    // The kill comes this long after the click, whether or not going back has finished.
    await new Promise((resolve) => setTimeout(resolve, delayMs))
    await app.kill()
    app = await startApp({ home })
    await openConversation(app.page, address)
    await until('the thought to be in one place', async () => {
      const isSaid = (await transcript(app.page)).some(({ content }) => content.includes(`thought ${delayMs}`))
      // True only if exactly one of the two places has the thought. In both it would be doubled,
      // in neither lost, and either case keeps the wait going until it fails.
      return isSaid !== (await textOf(app.page)).includes(`thought ${delayMs}`)
    })
  }
  await model.close()
})

test('the first message of a new session stands there once, and a long draft is kept', { timeout }, async () => {
  const home = freshHome()
  const model = await modelServer([{ user: /./, answer: { text: ['I see.'] } }])
  let app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'so that there is a folder')
  await idle(app.page)
  const toNew = () => openNew(app.page)
  for (const delayMs of [60]) {
    await toNew()
    await composerOf(app.page).click()
    await app.page.keyboard.type(`begin ${delayMs}.`)
    // It lies on the disk as a draft.
    await app.page.waitForTimeout(900)
    await app.page.keyboard.press('Enter')
    // Leaves the app 60 ms to turn the stored draft into a session, then kills it on the way.
    await app.page.waitForTimeout(delayMs)
    await app.kill()
    app = await startApp({ home })
    await toNew()
    await composerOf(app.page).waitFor()
    const sessionsWith = (text: string) =>
      app.page.evaluate(async (wanted) => {
        const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
        const sessions = await localDb.sessions.list({ status: 'active', limit: 50 })
        // A session without a title counts too, since the message may already be in it before it
        // is named. The session made at the start therefore needs its title by now, or it would be
        // counted as well.
        return sessions.filter(({ title }) => title?.includes(wanted) || !title).length
      }, text)
    await until('the message to stand in one place', async () => {
      const inComposer = (await textOf(app.page)).includes(`begin ${delayMs}.`)
      // One session and an empty composer give 1 + 0, a kept draft gives 0 + 1. Both together make
      // 2, and a lost message makes 0.
      return (await sessionsWith(`begin ${delayMs}.`)) + Number(inComposer) === 1
    })
    await composerOf(app.page).click()
    await app.page.keyboard.press('Control+a')
    await app.page.keyboard.press('Delete')
  }

  // About 1.37 million characters with the line breaks, pasted in one go below.
  const log = Array.from({ length: 26_000 }, (_, line) => `line ${line} of a log that somebody wants to have read`)
  await app.page.evaluate((text) => navigator.clipboard.writeText(text), log.join('\n'))
  await composerOf(app.page).click()
  await app.page.keyboard.press('Control+v')
  // Typed behind the pasted text, so finding it after the restart shows that the draft was stored
  // with its end.
  await app.page.keyboard.type(' What is wrong there?')
  await app.page.waitForTimeout(4000)
  await app.quit()
  app = await startApp({ home })
  await toNew()
  await until('the draft', async () => (await textOf(app.page)).includes('What is wrong there?'))
  await model.close()
})

test('an agent that outlives the killed app has ended before the conversation goes on', { timeout }, async () => {
  const home = freshHome()
  // Read by the scripted answer only when the model is asked, so it has to hold the process id
  // before the second message is sent.
  let left = 0
  let wasAlone = false
  const model = await modelServer([
    { user: /begin$/, answer: { text: 'I begin.', until: () => false } },
    {
      user: /go on$/,
      answer() {
        // Looks at the very moment the new agent asks the model. A check after the answer could
        // find the old process gone although both had run side by side. It needs Linux, where a
        // running process has a folder in `/proc`.
        wasAlone = !fs.existsSync(`/proc/${left}`)
        return { text: 'I go on.' }
      },
    },
  ])
  let app = await startApp({ home })
  await openSession(app, model)
  const address = await app.page.evaluate(() => location.hash)
  await say(app.page, 'begin')
  // A request that has arrived shows that the agent is running, so its process can be looked up.
  await until('the model to be asked', async () => model.requests.length)
  left = agentOf(app)
  await app.kill()
  // The precondition of the whole test: had the agent died with the app, there would be nothing to
  // wait for.
  expect(fs.existsSync(`/proc/${left}`)).toBe(true)
  app = await startApp({ home })
  await openConversation(app.page, address)
  await say(app.page, 'go on')
  await until('the answer', async () => (await transcript(app.page)).some(({ content }) => content === 'I go on.'))
  expect(wasAlone).toBe(true)
  await model.close()
})
