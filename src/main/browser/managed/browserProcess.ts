/*
 * Starts a browser as a child process, steers it over two pipes and hands out a Playwright context
 * for its pages. The pipe is joined first for direct commands, then a relay is opened on the same
 * pipe, and Playwright connects to the relay's address. While that goes on, the waits for the
 * browser race against the child's end and one shared deadline. Page counts, the pid and a refused
 * proxy go to `tell`. The browser closes on request, when a later step of its start fails, or some
 * time after its last page has gone.
 */
import { spawn } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import { clearProfile } from '../../../shell/profile'
import { type Decoration, decorateProfile } from './decoration'
import { DevToolsPipe, type JoinedPipe, joinPipe } from './devtoolsPipe'
import type { LaunchOrder, ManagedEvent } from './protocol'
import { answerProxy } from './proxyPassword'
import { openRelay } from './relay'

const DECORATION: Decoration = { name: `${BRAND_NAME} · Agents`, color: '#7c3aed' }
const START_MS = 60_000
const GRACE_MS = 3_000
/** How long it stays without a page, after it has had one. */
const WITHOUT_PAGES_MS = 10_000
const MAX_COMPLAINT_CHARS = 4_000

export interface ManagedBrowser {
  readonly context: BrowserContext
  close(): Promise<void>
}

/** The browser with its own window. It ends with its pipe, and so with this process. */
export async function startManagedBrowser(
  { program, userDataDir, args, proxy, env }: LaunchOrder,
  tell: (event: ManagedEvent) => void,
  onEnded: () => void,
): Promise<ManagedBrowser> {
  await mkdir(userDataDir, { recursive: true, mode: 0o700 })
  await clearProfile(userDataDir)
  await decorateProfile(userDataDir, DECORATION).catch(() => {}) // it works without its colour, too
  // Descriptor 3 carries commands to the browser and 4 brings its answers; stderr is read for the
  // complaints.
  const child = spawn(program, args, { env, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
  let complaints = ''
  child.stderr?.on('data', (chunk) => {
    // Only the end is kept: 3,900 characters and a chunk of 300 make 4,200, of which the first 200
    // go.
    complaints = (complaints + chunk).slice(-MAX_COMPLAINT_CHARS)
  })
  const ended = new Promise<string>((resolve) => {
    // A program that can't be started gives `error` and perhaps no `exit`, so whichever comes
    // first settles this.
    child.on('error', (error) => resolve(error.message))
    child.on('exit', (code, signal) => resolve(signal ?? `code ${code}`))
  })
  const failure = ended.then((end) => {
    throw Object.assign(new Error(`the browser ended at its start: ${end}`), { complaints })
  })
  failure.catch(() => {}) // later ends are told by `onEnded`

  // Asks, then signals, then kills, with 3 s after each of the first two. It uses `own`, so
  // nothing may call it before the pipe is joined.
  async function close(): Promise<void> {
    const isOver = (ms: number) => Promise.race([ended.then(() => true), wait(ms, false)])
    own.command('Browser.close').catch(() => {}) // it ends before it answers
    if (await isOver(GRACE_MS)) return
    child.kill()
    if (await isOver(GRACE_MS)) return
    child.kill('SIGKILL')
    await ended
  }

  const pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  // One clock for joining, proxy and connecting together: 50 s spent on the first leave 10 s for
  // the rest.
  const late = AbortSignal.timeout(START_MS)
  const tooLate = new Promise<never>((_, reject) => {
    late.addEventListener('abort', () => {
      reject(Object.assign(new Error('the browser did not start in time'), { complaints }))
    })
  })
  tooLate.catch(() => {}) // as above
  const inTime = <T>(work: Promise<T>): Promise<T> => Promise.race([work, failure, tooLate])
  // Without `own` the browser can't be asked to close, so the child is killed outright.
  const own = await inTime(joinPipe(pipe, () => {})).catch((error) => {
    child.kill('SIGKILL')
    throw error
  })
  try {
    if (proxy) await inTime(answerProxy(pipe, proxy, () => tell({ managed: 'proxy-refused' })))
    const relay = await openRelay(pipe)
    ended.then(relay.close)
    const browser = await inTime(chromium.connectOverCDP(relay.address))
    const [context] = browser.contexts()
    if (!context) throw new Error('the browser has no pages to work with')
    // Only from here on does `onEnded` hear of an end; an earlier one rejects the start instead.
    ended.then(onEnded)
    context.newPage = () => openBehind(context, own)
    watchPages(context, (count) => tell({ managed: 'pages', count }), close)
    if (child.pid !== undefined) tell({ managed: 'running', pid: child.pid })
    return { context, close }
  } catch (error) {
    await close()
    throw Object.assign(error as Error, { complaints })
  }
}

/** A new page neither comes to the front nor takes the keyboard from what the user is doing. */
async function openBehind(context: BrowserContext, own: JoinedPipe): Promise<Page> {
  const create = (how: object) => own.command('Target.createTarget', { url: 'about:blank', ...how })
  // Behind nothing there is no place.
  const created = create({ background: true }).catch(() => create({}))
  // The page event can come before the answer with the target id, so each candidate waits for
  // `created`.
  const isIt = async (page: Page) => (await targetOf(page)) === (await created).targetId
  return new Promise((resolve, reject) => {
    const end = () => {
      clearTimeout(timer)
      context.off('page', look)
    }
    const look = (page: Page) =>
      void isIt(page).then(
        (isFound) => {
          if (!isFound) return
          end()
          resolve(page)
        },
        () => {}, // another page, which has closed already
      )
    const fail = (error: Error) => {
      end()
      reject(error)
    }
    const timer = setTimeout(() => fail(new Error('the browser opened no page in time')), START_MS)
    // Nothing was awaited since the command went out, so the event of the new page can't slip by.
    context.on('page', look)
    created.catch(fail)
  })
}

async function targetOf(page: Page): Promise<string> {
  const session = await page.context().newCDPSession(page)
  try {
    return (await session.send('Target.getTargetInfo')).targetInfo.targetId
  } finally {
    await session.detach()
  }
}

/** When the user has closed the last window, nothing of the browser stays behind. */
function watchPages(context: BrowserContext, tellCount: (count: number) => void, end: () => Promise<void>): void {
  let timer: NodeJS.Timeout | undefined
  context.on('page', (page) => {
    clearTimeout(timer)
    tellCount(context.pages().length)
    page.on('close', () => {
      clearTimeout(timer)
      tellCount(context.pages().length)
      // Runs only after a close that leaves no page; one opened 4 s later clears it, and the
      // browser stays.
      if (context.pages().length === 0) timer = setTimeout(() => void end(), WITHOUT_PAGES_MS)
    })
  })
}
