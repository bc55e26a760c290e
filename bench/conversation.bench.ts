/*
 * Measures how the app copes with conversations of 10, 2,000 and 10,000 messages: opening them,
 * loading a page of history, jumping far up, typing, and taking in a fast answer. The sessions are
 * created through the app, which then quits so that the histories can be written into its home. A
 * second start serves all measurements, which get the session ids in the order of the counts.
 * Several of them put a listener and a global into the page first, act from outside, and read the
 * global afterwards.
 */
import fs from 'node:fs'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { idle, openSession, say } from '../e2e/support/conversation'
import { attachToApp, launchHost, makeHome, type RunningApp } from '../e2e/support/host'
import { RESULT_END, writeConversation } from '../e2e/support/longConversation'
import { modelServer } from '../e2e/support/modelServer'
import { median, printFigure } from './support/figure'

// What a long conversation costs in the app, against an empty one.

const EVENTS = 900
const home = makeHome()
/**
 * The pieces are numbered from w0 to w899, so that `measureFlood` can wait for the last one and
 * compare the order of all of them.
 */
const model = await modelServer([
  { user: 'flood', answer: { text: Array.from({ length: EVENTS }, (_, i) => `w${i} `), delayMs: 2.5 } },
  { answer: { text: ['first ', 'second'] } },
])

try {
  let app = await start()
  const folder = await openSession(app, model)
  // `Promise.all` keeps the order of its input whichever session is ready first, so index 0 is the
  // one for 10 messages and index 2 the one for 10,000.
  const sessions = await Promise.all([10, 2_000, 10_000].map(() => createSession(app.page, folder)))
  await app.quit()
  for (const [index, count] of [10, 2_000, 10_000].entries()) writeConversation(home, sessions[index] ?? '', count)
  app = await start()
  await measureOpening(app.page, sessions)
  await measureHistoryPage(app.page, sessions[2] ?? '')
  await measureJump(app.page, sessions[2] ?? '')
  await measureTyping(app.page, sessions)
  await measureFlood(app.page, sessions[1] ?? '')
  await app.quit()
} finally {
  await model.close()
  fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)

async function start(): Promise<RunningApp> {
  return attachToApp(await launchHost(home))
}

async function measureOpening(page: Page, [short = '', , long = '']: readonly string[]) {
  // Goes to the page for a new session first and waits until the old messages are gone. Otherwise
  // the text that ends the wait could still be that of the conversation shown before. The time is
  // taken inside the page, so the way between this process and the browser is not in it.
  const open = async (sessionId: string) => {
    await page.evaluate(() => {
      location.hash = '#/cc-agent/new'
    })
    await page.getByText('message', { exact: false }).first().waitFor({ state: 'detached' })
    return page.evaluate(async (id) => {
      const started = performance.now()
      location.hash = `#/cc-agent/${id}`
      while (!document.body.textContent?.includes('the last message')) await new Promise(requestAnimationFrame)
      return performance.now() - started
    }, sessionId)
  }
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < 9; round++) {
    times[0].push(await open(long))
    times[1].push(await open(short))
  }
  printFigure('opening 10,000 messages instead of 10, ms', median(times[0]), median(times[1]), { times: 2 })
}

/** What tools have answered is long, and most of it nobody ever opens. */
async function measureHistoryPage(page: Page, sessionId: string) {
  const contents = await page.evaluate(async (id) => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const { messages } = await localDb.messages.list(id, { limit: 100, cutsResults: true })
    return messages.map(({ content }) => content)
  }, sessionId)
  // `RESULT_END` stands at the end of a tool's answer, so a content that has it came through
  // uncut. One such content is already more than the limit of 0.
  const whole = contents.filter((content) => content.includes(RESULT_END)).length
  printFigure('whole tool results in a page of history that nobody has opened', whole, undefined, { atMost: 0 })
}

/** Opens the conversation at its end and far up, each time as if for the first time. */
async function measureJump(page: Page, sessionId: string) {
  const link = `marnu://session/${sessionId}`
  const places = [
    [link, 'the last message'],
    [`${link}?message=${sessionId}-5000`, 'message 5000.'],
    [`${link}?message=${sessionId}-300`, 'message 300.'],
  ] as const
  await page.evaluate(() => {
    location.hash = '#/cc-agent/new'
  })
  const composer = page.getByRole('main').getByRole('textbox')
  // The links are pasted in the order of `places`, so the mention at an index leads to the place
  // at that index.
  for (const [href] of places) {
    await composer.focus()
    await page.evaluate((text) => navigator.clipboard.writeText(text), `${href} `)
    await page.keyboard.press('Control+v')
  }
  const mentions = composer.locator('[data-mention-kind=session]')
  const times: [number[], number[], number[]] = [[], [], []]
  for (let round = 0; round < 7; round++) {
    for (const [index, [, text]] of places.entries()) {
      await page.evaluate(() => {
        location.hash = '#/cc-agent/new'
      })
      // The reload drops what the page holds in memory, such as messages already loaded. The
      // mentions are awaited again because the composer is built anew as well.
      await page.reload()
      await mentions.nth(index).waitFor()
      await page.waitForTimeout(300)
      // Not awaited here, since it waits for the mouse button that the click below lets go.
      // Awaiting it before the click would never end.
      const time = page.evaluate(async (wanted) => {
        await new Promise((resolve) => addEventListener('mouseup', resolve, { capture: true, once: true }))
        const started = performance.now()
        // Only the log is searched, so the same words elsewhere on the page can't end the wait.
        const isShown = () => document.querySelector('[role=log]')?.textContent?.includes(wanted)
        while (!isShown()) await new Promise(requestAnimationFrame)
        return performance.now() - started
      }, text)
      await mentions.nth(index).click()
      times[index]?.push(await time)
    }
  }
  // The slower of the two far places counts. Medians of 80, 120 and 110 ms are printed as 120
  // against 80.
  const [atEnd, ...far] = times.map(median)
  printFigure('opening 10,000 messages far up instead of at their end, ms', Math.max(...far), atEnd, { times: 2 })
}

/** From the key to the frame that shows its letter. */
async function measureTyping(page: Page, [short = '', , long = '']: readonly string[]) {
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(globalThis, { times })
    let pressedAt = 0
    // An event's `timeStamp` and `performance.now()` share one origin, so they can be subtracted.
    // A key at 1000 whose frame is followed by the next task at 1014 gives 14 ms.
    addEventListener('keydown', ({ timeStamp }) => (pressedAt = timeStamp), { capture: true })
    // The frame is drawn before the next task.
    const note = () => requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - pressedAt)))
    addEventListener('input', note, { capture: true })
  })
  const type = async (sessionId: string) => {
    await page.evaluate((id) => {
      location.hash = `#/cc-agent/${id}`
    }, sessionId)
    await page.getByText('the last message').waitFor()
    await page.getByRole('main').getByRole('textbox').click()
    await page.waitForTimeout(500)
    // Empties the array in place, because the listeners hold on to this very one. It drops the
    // times of the session before.
    await page.evaluate(() => (globalThis as unknown as { times: number[] }).times.splice(0))
    await page.keyboard.type('The letters of this line come as fast as fingers are.', { delay: 40 })
    return page.evaluate(() => (globalThis as unknown as { times: number[] }).times)
  }
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < 5; round++) {
    times[0].push(...(await type(long)))
    times[1].push(...(await type(short)))
  }
  printFigure('from key to letter below 10,000 messages instead of 10, ms', median(times[0]), median(times[1]), {
    times: 1.5,
  })
}

/** A quick answer into a long conversation, while the page is watched for long tasks. */
async function measureFlood(page: Page, sessionId: string) {
  await page.evaluate((id) => {
    location.hash = `#/cc-agent/${id}`
  }, sessionId)
  await page.getByText('the last message').waitFor()
  await page.evaluate(() => {
    const seen = { longest: 0 }
    Object.assign(globalThis, { seen })
    // The browser reports only tasks of more than 50 ms here. Without any, `longest` stays 0.
    new PerformanceObserver((list) => {
      for (const task of list.getEntries()) seen.longest = Math.max(seen.longest, task.duration)
    }).observe({ entryTypes: ['longtask'] })
  })
  await say(page, 'flood')
  const started = performance.now()
  await page.getByText(`w${EVENTS - 1}`).waitFor({ timeout: 60_000 })
  // The rate in the label is what was reached: 900 events in 2.5 s are printed as 360 a second.
  const seconds = (performance.now() - started) / 1000
  const longest = await page.evaluate(() => (globalThis as unknown as { seen: { longest: number } }).seen.longest)
  printFigure(`longest task of the page at ${Math.round(EVENTS / seconds)} events a second, ms`, longest, undefined, {
    atMost: 50,
  })
  // Each piece ends in a space, so the stored text ends in one too and is trimmed before it is
  // compared. The pieces 'w0 ' and 'w1 ' are stored as 'w0 w1 ' and compared as 'w0 w1'.
  const whole = Array.from({ length: EVENTS }, (_, i) => `w${i}`).join(' ')
  // Until the turn is over, its last second may not be stored.
  await idle(page)
  const stored = await page.evaluate(async (id) => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const { messages } = await localDb.messages.list(id, { limit: 1 })
    return messages[0]?.content.trim()
  }, sessionId)
  // This is a yes or no and not a count: a piece that is lost, doubled or moved makes it 1.
  printFigure('events of the answer that are stored out of order', stored === whole ? 0 : 1, undefined, { atMost: 0 })
}

function createSession(page: Page, workingDir: string): Promise<string> {
  return page.evaluate(async (dir) => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const { sessionId } = await maker.createSession({
      agentKind: 'claude-code',
      workingDir: dir,
      workspaceKind: 'project',
      model: 'scripted-model',
      providerId: 'scripted',
      effort: null,
      permissionMode: 'ask',
    })
    return sessionId
  }, workingDir)
}
