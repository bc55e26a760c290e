/*
 * Tests a plug-in that takes part in a conversation: it blocks or rewrites the user's messages,
 * rewrites the agent's reply, asks a question and proposes a schedule. The plug-in is written to
 * disk and installed with the app's own modules before the app starts. From there the test acts as
 * the user and follows each effect in the page, while the model server's record shows what reached
 * the model. The steps build on each other, since the reply leads to the question and its
 * confirmation to the schedule.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { createGhostInstallations } from '../src/main/ghosts/installed'
import { openGhostFolder } from '../src/main/ghosts/packages'
import { freshHome, startApp } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

/** Holds keys back, changes what is short, and translates what the agent says. Then it asks, and proposes a schedule. */
const MAIN = `
  marnu.onHostMessage(async ({ type, name, hookId, data }) => {
    if (type === 'event') return marnu.send({ type: 'notify-request', text: 'Heard of ' + name })
    if (type !== 'hook') return
    const { text } = data
    const rule = (verdict) => marnu.send({ type: 'event-verdict', hookId, ...verdict })
    if (name === 'did-assistant-reply') {
      await rule({ action: 'rewrite', text: text.toUpperCase() })
      const { confirmed } = await marnu.send({ type: 'confirm-request', body: 'Look again later?', confirmText: 'Do' })
      if (confirmed) marnu.send({ type: 'schedule-request', name: 'Look', prompt: 'Look again', intervalMs: 1800000 })
    } else if (text.includes('sk-')) rule({ action: 'block', reason: 'there is a key in it' })
    else rule(text.includes('pls') ? { action: 'rewrite', text: text.replace('pls', 'please') } : { action: 'allow' })
  })`

/**
 * Must run before the app starts on this home, as it works directly on the folder of the local
 * owner.
 */
async function installGuard(home: string): Promise<void> {
  const [source, ownerDir] = [path.join(home, 'guard'), path.join(home, 'data/owners/local')]
  fs.mkdirSync(source, { recursive: true })
  // These are the two names that `MAIN` tells apart. The topic `session` below brings it the
  // events that it turns into notices.
  const hooks = ['will-user-message', 'did-assistant-reply']
  const abilities = {
    notify: true,
    confirm: true,
    agent: { schedule: true },
    subscribe: { hooks, topics: ['session'] },
  }
  const manifest = { schemaVersion: 3, id: 'guard', name: 'Guard', version: '1.0.0', ...abilities }
  fs.writeFileSync(path.join(source, 'ghost.json'), JSON.stringify(manifest))
  fs.writeFileSync(path.join(source, 'main.js'), MAIN)
  const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
  // The functions for stopping and for removing data do nothing, because no plug-in is running at
  // this point.
  const installations = await createGhostInstallations({
    ...{ ownerDir, log, language: () => 'en', stop: async () => {}, removeData: async () => {} },
  })
  const found = await openGhostFolder(source)
  await installations.install(found, { consent: { mode: 'exempt' }, origin: 'local-file', enable: true })
  // Awaited, so that the installer has let go of the folder before the app opens it.
  await installations.dispose()
}

test('a plug-in rules on messages and answers where the user sees it, asks, and proposes a schedule', async () => {
  const home = freshHome()
  await installGuard(home)
  const model = await modelServer([{ user: /./, answer: { text: 'It is done.' } }])
  const app = await startApp({ home })
  const { page } = app
  // Plug-ins load a moment after the window.
  await page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.ghostJobs.listUnread())
  // Comes after the plug-ins have loaded, or the event of the new session would find nobody to
  // hear it.
  await openSession(app, model)
  const notices = page.getByRole('region', { name: 'Notices' })
  await notices.getByText('Guard: Heard of did-session-created').waitFor()

  // Contains `sk-`, so the plug-in answers with `block`. The reason it gives appears in the
  // notice, and the text stays in the message field.
  await say(page, 'my key is sk-123')
  await page.getByText('Guard has held this message back: there is a key in it').waitFor()
  const composer = page.getByRole('main').getByRole('textbox')
  await composer.getByText('my key is sk-123').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/held.png` })
  // The held text is still in the field, so it is selected and typed over. "do it pls" then takes
  // the rewriting branch and becomes "do it please".
  await composer.press('Control+a')
  await page.keyboard.type('do it pls')
  await page.keyboard.press('Enter')

  const conversation = page.getByRole('log')
  await conversation.getByText('do it please').waitFor()
  // The model said "It is done."; the capitals come from the plug-in's second hook.
  await conversation.getByText('IT IS DONE.').waitFor({ timeout: 60_000 })
  const question = page.getByRole('alertdialog', { name: 'The plug-in “Guard” asks' })
  await question.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/question.png` })
  // Blocking has to happen before anything is sent, so no request to the model may contain the
  // key.
  expect(model.requests.some(({ userText }) => userText.includes('sk-123'))).toBe(false)
  // "Do" is the `confirmText` of the plug-in. Pressing it makes `confirmed` true, and with that
  // the schedule is proposed, at an interval of 1800000 ms, or 30 minutes.
  await question.getByRole('button', { name: 'Do' }).click()
  await notices.getByText('Guard proposes a schedule: Look').waitFor()
  await notices.getByRole('button', { name: 'Look at it' }).click()
  const schedule = page.getByRole('dialog')
  await schedule.getByText('Guard proposes this schedule').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/schedule.png` })
  expect(await schedule.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('Look')
  // The proposal is left without saving. "Look at it" had led away from the conversation, hence
  // the step back below.
  await page.keyboard.press('Escape')

  await page.goBack()
  await idle(page)
  // Both rewritten texts keep their original. The second round again takes the first "Show
  // original", which works because the button pressed in the first round no longer has that name.
  for (const original of ['do it pls', 'It is done.']) {
    await conversation.getByRole('button', { name: 'Show original' }).first().click()
    await conversation.getByText(original, { exact: true }).waitFor()
  }
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/originals.png` })
  await model.close()
})
