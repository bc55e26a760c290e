import fs from 'node:fs'
import { IM_CHANNELS } from '@marnu/maker-shared/im'
import { encode } from 'silk-wasm'
import { expect, test } from 'vitest'
import { startServiceProxy } from '../src/main/foundation/network/serviceProxy.testing'
import { createWechatServer, WECHAT_HOSTS } from '../src/main/im/testing/wechatServer'
import { freshHome, startApp, until } from './support/app'
import { bash, openConversation, openSession } from './support/conversation'
import { modelServer, type Rule } from './support/modelServer'

/** The bot is set up by a scan, as the user does it. */
async function begin(rules: readonly Rule[]) {
  // The services have to run before the app, as their environment is handed to it at its start.
  // `home` and `env` are returned as well, so that a test can start the app a second time on the
  // same data.
  const model = await modelServer(rules)
  const wechat = createWechatServer()
  const services = await startServiceProxy(Object.fromEntries(WECHAT_HOSTS.map((host) => [host, wechat.service])))
  const home = freshHome()
  const env = services.environment(home)
  const app = await startApp({ home, env })
  const { page } = app
  await openSession(app, model)
  const address = await page.evaluate(() => location.hash)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=im-bot'
  })
  // The buttons share one name, so the right one is found by its place: this needs the page to
  // list the channels in the order of `IM_CHANNELS`. At index 2, the third button would be
  // pressed.
  await page.getByRole('button', { name: 'Connect' }).nth(IM_CHANNELS.indexOf('wechat')).click()
  await page.getByRole('img', { name: 'Code to scan' }).waitFor()
  wechat.scan('scaned')
  await page.getByText('Now agree on the phone').waitFor()
  wechat.scan('confirmed')
  await page.getByText('Connected').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await openConversation(page, address)
  return { model, wechat, services, home, env, app, page }
}

test('a message from WeChat is answered there, also after a question and a lost line', {
  timeout: 240_000,
}, async () => {
  const { model, wechat, services } = await begin([
    { user: 'How is the air', answer: { text: 'The air is **clear**.' } },
    { toolResult: 'made', answer: { text: 'There it is.' } },
    bash('Make a file', 'touch made.txt && echo made'),
    { user: 'Still there', answer: { text: 'Still here.' } },
    { toolResult: 'messageId', answer: { text: 'It is done.' } },
    {
      user: 'Tell me on the way',
      answer: { toolCalls: [{ name: 'mcp__marnu_wechat__send_message_to_user', input: { text: 'Half way.' } }] },
    },
  ])
  wechat.say('Let me in', { from: 'stranger@im.wechat' })
  // 24,000 samples at 24,000 a second make one second of sound. The sine repeats about every 63
  // samples, near 380 Hz, and its height of 8000 stays well within 16 bits.
  const { data: clip } = await encode(
    new Int16Array(24_000).map((_, place) => 8000 * Math.sin(place / 10)),
    24_000,
  )
  wechat.say('How is the air?', { files: [{ kind: 'voice', name: 'clip', bytes: Buffer.from(clip) }] })
  // The model wrote `**clear**`; the anchored pattern passes only when the stars are gone.
  await wechat.shows(/^The air is clear\.$/)
  wechat.say('Make a file')
  await wechat.shows(/touch made\.txt/)
  wechat.say('yes')
  await wechat.shows(/^There it is\.$/)

  wechat.say('Tell me on the way')
  await wechat.shows(/^It is done\.$/)
  expect(wechat.shown.slice(-2).map(({ text }) => text)).toEqual(['Half way.', 'It is done.'])

  // The message is sent between the two cuts, while the server is frozen, so its answer shows that
  // what is said in such a gap still arrives.
  wechat.freeze(true)
  wechat.cut()
  wechat.say('Still there?')
  await new Promise((resolve) => setTimeout(resolve, 3000))
  wechat.freeze(false)
  wechat.cut()
  await wechat.shows(/^Still here\.$/)
  const asked = JSON.stringify(model.requests)
  expect(asked).not.toContain('Let me in')
  const [voice = ''] = asked.match(/\/[^"\s\\]*voice\.wav\.bin/) ?? []
  // A WAV file begins with `RIFF`, four bytes of size and `WAVE`, twelve bytes in all. `latin1`
  // turns each byte into one character, and the `s` flag lets the dots match a size byte that
  // happens to be a line break.
  expect(fs.readFileSync(voice).toString('latin1', 0, 12)).toMatch(/^RIFF.{4}WAVE$/s)
  expect(wechat.shown.every(({ to }) => to === 'owner@im.wechat')).toBe(true)
  await services.close()
})

test('after a kill WeChat hears of it, nothing runs twice, and the next message goes on', {
  timeout: 240_000,
}, async () => {
  const long = Array.from({ length: 400 }, (_, line) => `Line ${line} of the long answer.`).join('\n\n')
  const { model, wechat, services, home, env, app } = await begin([
    // The agent hears of the first message again, beside the second one.
    { user: 'Now all of it', answer: { text: long } },
    { user: 'Work long', answer: { text: ['Half of it', ' and more'], until: () => false } },
  ])
  wechat.say('Work long')
  // The kill has to hit a turn that is under way. Before the model has the request there would be
  // nothing to end in the middle.
  await until('the agent to work', async () =>
    model.requests.some(({ body }) => JSON.stringify(body).includes('Work long')),
  )
  app.host.kill('SIGKILL')
  wechat.repeat()
  await startApp({ home, env })
  await wechat.shows(/ended in the middle/)
  wechat.say('Now all of it')
  const lines = () => wechat.shown.flatMap(({ text }) => text.match(/Line \d+/g) ?? [])
  await until('the whole answer', async () => lines().length === 400, 60_000)
  expect(lines()).toEqual(Array.from({ length: 400 }, (_, line) => `Line ${line}`))
  expect(wechat.shown.filter(({ text }) => /ended in the middle/.test(text))).toHaveLength(1)
  await services.close()
})
