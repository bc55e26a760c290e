/*
 * Runs the app against local servers for six chat platforms, all reached through one proxy, and
 * prints three figures: the lag of an answer's first words in Telegram behind the window, the time
 * of a start, and the heap of the host. For the lag, `sentAt` is filled at the proxy and `seen`
 * inside the page, and the two are matched round by round. For the other two, one home gets six
 * bots in a run of its own and is then compared with a home that has none.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { ImChannel } from '@marnu/maker-shared/im'
import type { Page } from 'playwright-core'
import { openSessionWith } from '../e2e/support/allAgents'
import { say } from '../e2e/support/conversation'
import { attachToApp, launchHost, makeHome, until } from '../e2e/support/host'
import { modelServer } from '../e2e/support/modelServer'
import { type Service, type ServiceProxy, startServiceProxy } from '../src/main/foundation/network/serviceProxy.testing'
import { dingtalkServer } from '../src/main/im/testing/dingtalkServer'
import { discordServer } from '../src/main/im/testing/discordServer'
import { feishuServer } from '../src/main/im/testing/feishuServer'
import { TELEGRAM_TOKEN, telegramServer } from '../src/main/im/testing/telegramServer'
import { createWechatServer, WECHAT_HOSTS, WECHAT_LOGIN } from '../src/main/im/testing/wechatServer'
import { wecomServer } from '../src/main/im/testing/wecomServer'
import { median, printFigure } from './support/figure'
import { APP_ADDRESS, clickFirst, timeStart } from './support/start'

// What chat apps cost: the way of an answer into the chat, and the start with six bots against one without any.

const ANSWERS = 15
const ROUNDS = 9

const telegram = telegramServer()
/** When each message of the bot has left the app. */
const sentAt: number[] = []
/**
 * Only new messages are noted, not other calls to the bot's service. `measureFirstWords` uses one
 * index for `sentAt` and `telegram.sent`, so there has to be one entry here for each message sent.
 * `Date.now()` serves because the page reads the same clock, whereas `performance.now()` starts
 * elsewhere in each process.
 */
const timedTelegram: Service = (request, ...rest) => {
  if (request.url?.endsWith('/sendMessage')) sentAt.push(Date.now())
  return telegram.service(request, ...rest)
}
const wechat = createWechatServer()
const others = { discord: discordServer(), feishu: feishuServer(), dingtalk: dingtalkServer(), wecom: wecomServer() }
const services = await startServiceProxy(
  Object.assign(
    { 'api.telegram.org': timedTelegram },
    ...WECHAT_HOSTS.map((host) => ({ [host]: wechat.service })),
    ...Object.values(others).map((platform) => platform.services),
  ),
  Object.assign({}, ...Object.values(others).map((platform) => platform.sockets)),
)
const homes: string[] = []

try {
  await measureFirstWords(services)
  await measureStart(services)
} finally {
  await services.close()
  for (const home of homes) fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)

/**
 * The home is noted before anything runs in it, so it is removed at the end even if a measurement
 * throws.
 */
function newHome(): string {
  const home = makeHome()
  homes.push(home)
  return home
}

/**
 * The callback runs in the page and can't see the variables here, so the channel and the
 * credentials are handed over as an argument.
 */
function setUp(page: Page, channel: ImChannel, credentials: Readonly<Record<string, string>>) {
  return page.evaluate(
    ([name, given]) => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.im.setUp(name, given),
    [channel, credentials] as const,
  )
}

/** The same text reaches a window and the chat: how much later it leaves for the chat. */
async function measureFirstWords({ environment }: ServiceProxy): Promise<void> {
  const home = newHome()
  const model = await modelServer([{ answer: { text: ['first ', 'second'] } }])
  const app = await attachToApp(await launchHost(home, { env: environment(home) }))
  await openSessionWith('claude-code', app, model, { wireProtocol: 'anthropic-messages' })
  await say(app.page, 'warm up')
  await app.page.getByText('first second').waitFor({ timeout: 60_000 })
  const { ownerCode } = await setUp(app.page, 'telegram', { token: TELEGRAM_TOKEN })
  // The code that `setUp` gave is sent as a chat message to make its sender the owner. The bot's
  // reply is awaited before the rounds begin, or it would take the place of the first answer.
  telegram.say(`Hello ${ownerCode}`)
  await until('the bot to have its owner', async () => telegram.sent.length > 0)
  await app.page.evaluate(() => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const seen: number[] = []
    let isNew = true
    // Notes the first text of each answer. For the events text, text, done, text the flag goes
    // from true to false, stays false, turns true at done, and the fourth event is noted again.
    // Other events before the first text leave it true.
    maker.onEvent(({ event }) => {
      if (event.type === 'text' && isNew) seen.push(Date.now())
      isNew = event.type === 'done' || (isNew && event.type !== 'text')
    })
    Object.assign(globalThis, { seen })
  })
  const places: number[] = []
  for (let round = 0; round < ANSWERS; round++) {
    // The length before the question is the index that the next message of the bot will get. That
    // entry has to come to hold the whole answer, while `sentAt` at the same index keeps the
    // moment of the first sending.
    const place = telegram.sent.length
    telegram.say('go on')
    await until('an answer in the chat', async () => telegram.sent[place]?.text === 'first second', 60_000)
    places.push(place)
    // The chat counts the changes of the last answer.
    await wait(1500)
  }
  // A moment missing on either side makes the difference NaN rather than a good time. Sent at 1040
  // and seen at 1010 means 30 ms.
  const seen = await app.page.evaluate(() => (globalThis as unknown as { seen: number[] }).seen)
  // The first one starts the agent's program.
  const later = places.map((place, round) => (sentAt[place] ?? Number.NaN) - (seen[round] ?? Number.NaN)).slice(1)
  printFigure('first words: to Telegram after the window has them, ms', median(later), undefined, { atMost: 50 })
  await app.quit()
  await model.close()
}

/**
 * This run only leaves the bots in the home. It waits until they are connected and quits, so that
 * the later starts find them set up.
 */
async function connectAll(home: string, env: Record<string, string>): Promise<void> {
  const app = await attachToApp(await launchHost(home, { env }))
  await setUp(app.page, 'telegram', { token: TELEGRAM_TOKEN })
  await setUp(app.page, 'wechat', WECHAT_LOGIN)
  for (const [channel, { credentials }] of Object.entries(others)) {
    await setUp(app.page, channel as ImChannel, credentials)
  }
  await until('six bots', () => areConnected(app.page))
  await app.quit()
}

function areConnected(page: Page): Promise<boolean> {
  return page.evaluate(async () => {
    const { im } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // Six are Telegram, WeChat and the four platforms in `others`. A platform added there changes
    // this number too.
    return (await im.list()).filter(({ status }) => status.kind === 'connected').length === 6
  })
}

async function measureStart({ environment }: ServiceProxy): Promise<void> {
  const [bots, none] = [newHome(), newHome()]
  const envOf = (home: string) => ({ ...environment(home) })
  await connectAll(bots, envOf(bots))
  const times: Record<string, number[]> = { [bots]: [], [none]: [] }
  // Runs from 0 to `ROUNDS` inclusive, which makes ten rounds. Round 0 is not counted, so nine
  // times remain for each home.
  for (let round = 0; round <= ROUNDS; round++) {
    // Whoever comes second finds the files read already.
    for (const home of round % 2 ? [bots, none] : [none, bots]) {
      const time = await timeStart(
        () => launchHost(home, { env: envOf(home) }),
        APP_ADDRESS,
        (page) => clickFirst(page, 'hostBridge.getFullscreenState()'),
        round,
      )
      if (round > 0) times[home]?.push(time)
    }
  }
  const [withBots = [], without = []] = [times[bots], times[none]]
  printFigure('second start with six bots, ms', median(withBots), median(without), { times: 1.05 })
  const megabytes = (bytes: number) => bytes / 1024 / 1024
  const heaps = [await readHeap(bots, envOf(bots), true), await readHeap(none, envOf(none), false)].map(megabytes)
  printFigure('heap of the host with six bots, MB', heaps[0] ?? Number.NaN, heaps[1], { above: 10 })
}

async function readHeap(home: string, env: Record<string, string>, hasBots: boolean): Promise<number> {
  const file = path.join(home, 'heap')
  const script = path.resolve('bench/support/watchHeap.cjs')
  const app = await attachToApp(
    await launchHost(home, { env: { ...env, NODE_OPTIONS: `--require=${script}`, MARNU_HEAP: file } }),
  )
  // Bots that are still connecting would be missing from the heap. The home without bots has
  // nothing to wait for but the pause below.
  if (hasBots) await until('six bots', () => areConnected(app.page))
  await wait(5000)
  app.host.kill('SIGUSR2')
  // A file can exist before its content is written, and an empty one would be read as the number
  // 0. So both its existence and some content are awaited.
  await until('the size of the heap', async () => fs.existsSync(file) && fs.readFileSync(file, 'utf8') !== '')
  await app.quit()
  return Number(fs.readFileSync(file, 'utf8'))
}
