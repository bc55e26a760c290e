/*
 * Compares work across two linked computers with the same work on one, then watches the desktop's
 * host under load. Two apps with homes of their own are linked through one test cloud and use one
 * scripted model. The three measurements have to run one after the other, because they share the
 * model's script and the delay of the relay. The pauses come out of files, which are read once the
 * host and the idle program have ended.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { HostBridge, SessionEventPush } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { WebSocket } from 'ws'
import { addProviderForAll, beginSession } from '../e2e/support/allAgents'
import { openConversation, say } from '../e2e/support/conversation'
import { attachToApp, launchHost, makeHome, until } from '../e2e/support/host'
import { type LinkedApp, linkApps } from '../e2e/support/linkApps'
import { modelServer } from '../e2e/support/modelServer'
import { startCloud, type TestCloud } from '../src/main/cloud/testing'
import { scriptedDevice } from '../src/main/deviceLink/line/line.testing'
import { median, printFigure } from './support/figure'

// What it costs that a session or an agent is on another computer of the account.

const WORDS = 60
const COMMANDS = 12
/** From one computer to the relay's other side, for what would be too fast to be counted here. */
const ONE_WAY_MS = 50
const [SESSIONS, PHONES, WORK_MS] = [10, 5, 12_000]

type Bridge = { readonly hostBridge: HostBridge }

const cloud = await startCloud()
const model = await modelServer()
const homes = [makeHome(), makeHome()]
const pauses = path.join(homes[0] ?? '', 'pauses')
try {
  // Makes Node programs started with this environment load the watching script first. Of the two
  // apps just the one of the first home gets it: for the other, the expression with place is
  // false, and spreading false adds nothing.
  const watched = { NODE_OPTIONS: `--require=${path.resolve('bench/support/watchPauses.cjs')}`, MARNU_PAUSES: pauses }
  const apps = await Promise.all(
    homes.map(async (home, place) =>
      attachToApp(await launchHost(home, { env: { ...cloud.environment(), ...(place === 0 && watched) } })),
    ),
  )
  const [desktop, laptop] = await linkApps(cloud, apps, 'ada@example.com')
  if (!desktop || !laptop) throw new Error('two apps are needed')
  await addProviderForAll(desktop.page, model)
  await addProviderForAll(laptop.page, model)
  await measureText(desktop, laptop)
  await measureCommands(desktop, laptop)
  // So long this computer leaves a program alone that does nothing.
  const idle = spawn(
    process.execPath,
    ['-e', "process.on('SIGTERM', () => process.exit()); setInterval(() => {}, 1e6)"],
    {
      env: { ...watched, MARNU_PAUSES: `${pauses}-idle` },
    },
  )
  await measurePauses(desktop, idle)
  // The idle program catches SIGTERM and calls process.exit(), so its exit handlers still run;
  // death by the signal itself would skip them.
  idle.kill()
  // Listening for the exit after the kill is early enough, since the event can't be emitted before
  // this code gives control back to the event loop. The files are read after this line, when their
  // writers are done.
  await Promise.all([once(idle, 'exit'), desktop.quit(), laptop.quit()])
  const [longest, leastPossible] = [pauses, `${pauses}-idle`].map((file) => Number(fs.readFileSync(file, 'utf8')))
  const name = 'five devices follow ten sessions at work: longest pause of the host, ms, against an idle program'
  printFigure(name, longest ?? Number.NaN, leastPossible, { atMost: 20 })
} finally {
  await Promise.all([cloud.close(), model.close()])
  for (const home of homes) fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)

function begin(page: Page, workingDir: string, elsewhere?: { readonly agentDeviceId: string }): Promise<string> {
  fs.mkdirSync(workingDir, { recursive: true })
  return beginSession(page, 'claude-code', workingDir, 'scripted', undefined, elsewhere)
}

/** Notes when each word of the model is seen in a window, on the clock that all programs share. */
async function noteWords(page: Page, deviceId: string | null, sessionId: string): Promise<() => Promise<number[]>> {
  await page.evaluate(
    async ([device, session]) => {
      const { maker, deviceLink } = (globalThis as unknown as Bridge).hostBridge
      const seen: number[] = []
      let text = ''
      const hear = ({ event }: SessionEventPush) => {
        if (event.type !== 'text') return
        text += event.data.text
        // Words end with a space, so the pieces minus one are the finished words: 'w0 w1 ' splits
        // into three pieces and counts as two. A push may bring several words or a part of one;
        // the loop adds one time for each newly finished word.
        const count = text.split(' ').length - 1
        while (seen.length < count) seen.push(performance.timeOrigin + performance.now())
      }
      // The list becomes a global of the page because the returned function reads it in a later
      // evaluate call, which can't reach the variables of this one.
      Object.assign(globalThis, { seen })
      if (!device) return void maker.onEvent(hear)
      deviceLink.onRemotePush(({ channel, payload }) => {
        if (channel === 'maker:event') hear(payload as SessionEventPush)
      })
      // The listener is set before the subscription, so that no push that follows from it goes
      // unheard.
      await deviceLink.subscribe(device, [`session:${session}`])
    },
    [deviceId, sessionId] as const,
  )
  return () => page.evaluate(() => (globalThis as unknown as { seen: number[] }).seen)
}

async function measureText(desktop: LinkedApp, laptop: LinkedApp): Promise<void> {
  const sessionId = await begin(desktop.page, path.join(desktop.home, 'text'))
  model.script({ user: 'count', answer: { text: Array.from({ length: WORDS }, (_, at) => `w${at} `), delayMs: 40 } })
  const here = await noteWords(desktop.page, null, sessionId)
  const there = await noteWords(laptop.page, desktop.deviceId, sessionId)
  await say(desktop.page, 'count')
  // Who draws the conversation hears of its words later.
  await desktop.page.evaluate(() => {
    location.hash = '#/cc-agent/new'
  })
  await until('all words', async () => (await there()).length >= WORDS - 1, 60_000)
  const [first, second] = [await here(), await there()]
  // Pairs the windows by the position of the word. A word that was not noted here gives NaN and is
  // filtered out: [100, 140] here and [103, 144, 190] there leave [3, 4].
  const later = second.map((time, place) => time - (first[place] ?? Number.NaN)).filter(Number.isFinite)
  const name = 'text of a running turn: in a window of another computer after its own, ms'
  printFigure(name, median(later), await timeBareSocket(cloud), { above: 30 })
}

/** A frame like those of the text, from one socket to another one. */
async function timeBareSocket(cloud: TestCloud): Promise<number> {
  const [person] = cloud.state.people
  if (!person) throw new Error('nobody has signed in')
  const open = async (deviceId: string) => {
    const headers = { authorization: `Bearer ${cloud.state.issueAccess(person, undefined, deviceId)}` }
    // Replacing the first 'http' is enough for both schemes: http becomes ws, and https becomes
    // wss.
    const socket = new WebSocket(`${cloud.urls.global?.replace('http', 'ws')}/api/device-link/ws`, { headers })
    await new Promise((resolve) => socket.once('open', resolve))
    // Set up before the hello is sent, so the answer can't arrive unheard. The socket is handed
    // out after that first message, which keeps it from being taken for a frame of the
    // measurement.
    const welcome = new Promise((resolve) => socket.once('message', resolve))
    socket.send(JSON.stringify({ v: 1, kind: 'hello', payload: { platform: 'linux' } }))
    await welcome
    return socket
  }
  const [from, to] = [await open('bare-one'), await open('bare-two')]
  const times: number[] = []
  for (let round = 0; round < WORDS; round++) {
    // The wait for the message starts before the send, for the same reason as with the welcome.
    // One frame is under way at a time, so an arrival belongs to the frame just sent.
    const arrived = once(to, 'message')
    const started = performance.now()
    from.send(
      JSON.stringify({ v: 1, kind: 'push', dst: 'bare-two', payload: { text: `w${round} `, id: 'x'.repeat(300) } }),
    )
    await arrived
    times.push(performance.now() - started)
    await wait(10)
  }
  from.close()
  to.close()
  return median(times)
}

/** How long the model waits for the result of each command. */
async function measureCommands(desktop: LinkedApp, laptop: LinkedApp): Promise<void> {
  const time = async (word: string, elsewhere?: { readonly agentDeviceId: string }) => {
    await begin(laptop.page, path.join(laptop.home, word), elsewhere)
    // When the model was asked, one entry per request. Thirteen entries give 11 gaps: the slice
    // starts at entry 2, from which entry 1 is subtracted, so the gap between entries 0 and 1 is
    // left out.
    const asked: number[] = []
    // Turns true with the 13th request, because the time is noted before the test. Requests 1 to
    // 12 are answered with a Bash call, the 13th with the closing text that needs no further
    // command.
    const isOver = () => asked.length > COMMANDS
    const command = { name: 'Bash', input: { command: `echo ${word}`, description: word } }
    const answer = () => {
      asked.push(performance.now())
      return isOver() ? { text: 'All are run.' } : { toolCalls: [command] }
    }
    model.script({
      // The word marks this run twice: in what the user says, and in the output of the echo
      // command. Requests that carry a tool result are therefore matched as well.
      when: ({ userText, toolResults }) => userText.includes(word) || toolResults.join().includes(word),
      answer,
    })
    await say(laptop.page, word)
    await until('all commands', async () => isOver(), 120_000)
    // The first one finds nothing ready.
    return median(asked.slice(2).map((at, place) => at - (asked[place + 1] ?? Number.NaN)))
  }
  const here = await time('nearby')
  // Set after the nearby run, which must not be slowed down, and put back afterwards so that the
  // pauses are measured without the delay.
  cloud.deviceLink.fate = () => ONE_WAY_MS
  const elsewhere = await time('faraway', { agentDeviceId: desktop.deviceId })
  cloud.deviceLink.fate = () => 'pass'
  // The limit is 2 * 2 * 50 = 200 ms above the nearby run, which is two trips there and back at
  // 100 ms.
  printFigure('a command of an agent that runs elsewhere, 100 ms there and back, ms', elsewhere, here, {
    above: 2 * 2 * ONE_WAY_MS,
  })
}

/**
 * Puts the host under load and sends the same signal to it and to the idle program before and
 * after one span of 12 seconds, so that both are watched under the same conditions of the
 * computer. It returns no result; the caller reads the files later.
 */
async function measurePauses({ page, home, deviceId, host }: LinkedApp, idle: ChildProcess): Promise<void> {
  const [person] = cloud.state.people
  if (!person) throw new Error('nobody has signed in')
  model.script({ user: 'work', answer: { text: Array.from({ length: 400 }, (_, at) => `word ${at} `), delayMs: 30 } })
  const ids: string[] = []
  for (let place = 0; place < SESSIONS; place++) ids.push(await begin(page, path.join(home, `work${place}`)))
  const phones = Array.from({ length: PHONES }, () => scriptedDevice(cloud, person))
  // The steps build on each other, so they are awaited in turn: the device is online, then its
  // link is open, then it names the sessions it follows. This happens before the first session is
  // given work.
  for (const { client, hello, whenOnline } of phones) {
    await whenOnline()
    await client.openLink(deviceId, hello)
    const args = [['sessions', ...ids.map((id) => `session:${id}`)]]
    await client.invoke(deviceId, { channel: 'device-link:follow', args })
  }
  for (const id of ids) {
    await openConversation(page, `#/cc-agent/${id}`)
    await say(page, 'work')
  }
  // True once every phone holds a push whose JSON contains the id. Waiting for this with all ten
  // ids keeps the start of the sessions out of the watched span.
  const toldOf = (id: string) =>
    phones.every(({ pushes }) => pushes.some(({ payload }) => JSON.stringify(payload).includes(id)))
  await until('all sessions to work', async () => ids.every(toldOf), 120_000)
  for (const one of [host, idle]) one.kill('SIGUSR2')
  await wait(WORK_MS)
  for (const one of [host, idle]) one.kill('SIGUSR2')
  for (const { client } of phones) client.stop()
}
