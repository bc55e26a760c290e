/*
 * Starts a headless browser on a given profile and steers it over two pipes instead of a network
 * port. What comes in through `DevTools` is handed to the page whose session it names, by way of
 * the `pages` map, which the opener of a page fills. When the browser exits or can't be started,
 * the pages still in the map are ended first, and then `ended` resolves, for which `end()` waits.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { QUIET_FLAGS } from './browser'
import { DevTools, type DevToolsEvent } from './devtools'
import { deferred } from './pageServer'
import { clearProfile, prepareProfile } from './profile'
import type { HiddenPageEnd } from './types'

const END_LIMIT_MS = 3_000
const MAX_MESSAGE_BYTES = 32 * 1024 * 1024

export interface HiddenBrowserStart {
  /**
   * Asked at each start, once the profile is prepared.
   */
  readonly program: () => Promise<string>
  readonly profileDir: string
  readonly env: Readonly<Record<string, string | undefined>>
  readonly serverPort: number
  /** Its pages are the app's own and speak with other computers. Without it nothing leads out of the browser. */
  readonly reachesComputers?: boolean
  readonly log: (text: string) => void
}

interface OpenPage {
  receive(event: DevToolsEvent, length: number): void
  end(reason: HiddenPageEnd): void
}

export interface RunningHiddenBrowser {
  readonly child: ChildProcess
  readonly devtools: DevTools
  /** By their sessions. */
  readonly pages: Map<string, OpenPage>
  /**
   * Resolves as well when the browser could not be started.
   */
  readonly ended: Promise<void>
  end(): Promise<void>
}

/** A browser without windows, which reaches our own sites alone. It ends with its pipe, and so with this process. */
export async function startHiddenBrowser(options: HiddenBrowserStart): Promise<RunningHiddenBrowser> {
  const { program, profileDir, env, log } = options
  await clearProfile(profileDir)
  prepareProfile(profileDir)
  // Entries 3 and 4 are the descriptors that `--remote-debugging-pipe` uses: the browser reads
  // commands from 3 and writes answers and events to 4.
  const child = spawn(await program(), flagsOf(options), {
    env,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  let complaints = ''
  // Reading keeps the pipe from filling up, which would block the browser. Just the tail is kept,
  // since the log takes no more than its last line.
  child.stderr?.on('data', (chunk) => {
    complaints = (complaints + chunk).slice(-2000)
  })
  const pages: RunningHiddenBrowser['pages'] = new Map()
  const receive = (event: DevToolsEvent, length: number) => {
    // This event names the lost session in its params, the others name theirs beside the method.
    // Without a page for the session, an event is dropped.
    if (event.method === 'Target.detachedFromTarget') pages.get(event.params.sessionId)?.end('crashed')
    else pages.get(event.sessionId ?? '')?.receive(event, length)
  }
  const devtools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable, receive, {
    bytes: MAX_MESSAGE_BYTES,
    onExceeded: (sessionId = '') => pages.get(sessionId)?.end('said too much'),
  })
  const { promise: ended, resolve: markEnded } = deferred<void>()
  const onEnd = (end: string) => {
    if (pages.size) log(`the browser of hidden pages ended: ${end} ${complaints.trim().split('\n').at(-1) ?? ''}`)
    // The loop runs over a copy, since a page may take itself out of the map when it ends.
    for (const page of [...pages.values()]) page.end('the browser has ended')
    markEnded()
  }
  child.on('error', (error) => onEnd(error.message))
  child.on('exit', (code, signal) => onEnd(signal ?? `code ${code}`))

  return {
    ...{ child, devtools, pages, ended },
    async end() {
      devtools.send('Browser.close', {}).catch(() => {}) // it ends before it answers
      // A browser that ignores the request is killed after 3 s. Its exit then resolves `ended`,
      // which `end()` would otherwise await forever.
      const timer = setTimeout(() => child.kill('SIGKILL'), END_LIMIT_MS)
      await ended
      clearTimeout(timer)
    },
  }
}

const flagsOf = ({ profileDir, serverPort, reachesComputers = false }: HiddenBrowserStart): readonly string[] => [
  '--headless=new',
  `--user-data-dir=${profileDir}`,
  '--remote-debugging-pipe',
  '--no-startup-window',
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ...(reachesComputers ? QUIET_FLAGS.flatMap(openToComputers) : QUIET_FLAGS),
  '--disable-gpu',
  '--mute-audio',
  ...(reachesComputers
    ? [`--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${serverPort}`]
    : [
        // Every other name and address is unknown there.
        `--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${serverPort}, MAP * ~NOTFOUND`,
        '--proxy-server=http://127.0.0.1:9',
        '--proxy-bypass-list=*.localhost',
      ]),
]

/**
 * An empty list drops the flag. The list of features is extended in place, `=A` to
 * `=A,WebRtcHideLocalIpsWithMdns`, because Chromium heeds only the last of several
 * `--disable-features`.
 */
function openToComputers(flag: string): readonly string[] {
  if (flag.startsWith('--webrtc-ip-handling-policy=')) return []
  // Other computers often don't know the names that stand for addresses otherwise.
  return [flag.startsWith('--disable-features=') ? `${flag},WebRtcHideLocalIpsWithMdns` : flag]
}
