import os from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import type { Helper, Shell } from '../../../shell/types'
import { helperEnvironment } from '../../foundation/helperEnvironment'
import { isCertainlyProcess, readProcessStartIdentity } from '../../foundation/processIdentity'
import type { HostText } from '../../foundation/types'
import { engineArguments } from '../engineProcess'
import type { LaunchOrder, ManagedEvent, ManagedOrder } from './protocol'

const START_MS = 90_000
/** The browser gets some seconds to end by itself, and to write down its logins. */
const CLOSE_MS = 10_000
const KILL_MS = 2_000

export class LaunchError extends Error {
  constructor(
    message: string,
    /** What the browser wrote about it. */
    readonly complaints: string,
  ) {
    super(message)
  }
}

export interface BrowserHelper {
  /** For the page engine, which lives in the same process. */
  readonly helper: Helper
  readonly pid: number
  /** Of agents or of the user. */
  hasPages(): boolean
  /** False where it can't be told that the browser has ended. */
  stop(): Promise<boolean>
}

interface BrowserHelperOptions {
  readonly shell: Pick<Shell, 'startHelper' | 'paths'>
  readonly order: LaunchOrder
  /** Keeps the files that pages give. */
  readonly artifactsDir: string
  readonly t: HostText
  readonly onProxyRefused: () => void
  readonly onTouched: (tabId: string) => void
  readonly onEnded: () => void
}

/** Starts the process that has the browser, and waits until that can be used. */
export async function startBrowserHelper(options: BrowserHelperOptions): Promise<BrowserHelper> {
  const { shell, order, artifactsDir, onProxyRefused, onTouched, onEnded } = options
  const helper = shell.startHelper('webBrowser', {
    serviceName: 'marnu-agent-browser',
    workingDir: os.tmpdir(),
    env: { ...helperEnvironment(), HOME: os.homedir() },
    args: engineArguments(options, { program: '', profileDir: order.userDataDir, artifactsDir }),
  })
  const ended = new Promise<void>((resolve) => helper.on('exit', () => resolve()))
  const send = (message: ManagedOrder) => helper.send(message)
  let timer: NodeJS.Timeout | undefined
  let pageCount = 0
  const running = new Promise<number>((resolve, reject) => {
    timer = setTimeout(() => reject(new LaunchError('the browser did not start in time', '')), START_MS)
    helper.on('message', (message) => {
      const event = message as ManagedEvent
      if (event.managed === 'running') resolve(event.pid)
      else if (event.managed === 'failed') reject(new LaunchError(event.message, event.complaints))
      else if (event.managed === 'proxy-refused') onProxyRefused()
      else if (event.managed === 'pages') pageCount = event.count
      else if (event.managed === 'touched') onTouched(event.tabId)
    })
    helper.on('exit', () => reject(new LaunchError('the process of the browser has ended', '')))
    send({ managed: 'start', order })
  })
  const pid = await running
    .catch((error) => {
      helper.kill()
      throw error
    })
    .finally(() => clearTimeout(timer))
  const start = await readProcessStartIdentity(pid)
  const isRunning = async () => start.state === 'running' && (await isCertainlyProcess(pid, start.identity))
  const isOver = (ms: number) => Promise.race([ended.then(() => true), wait(ms, false)])
  ended.then(onEnded)

  return {
    helper,
    pid,
    hasPages: () => pageCount > 0,
    async stop() {
      send({ managed: 'close' })
      if (!(await isOver(CLOSE_MS))) helper.kill()
      if (!(await isOver(KILL_MS))) return false
      for (let waited = 0; waited < KILL_MS && (await isRunning()); waited += 100) await wait(100)
      // Its pipe is gone and it runs all the same. It is the one that we started: nobody else has its pid and its start.
      if (await isRunning()) process.kill(pid, 'SIGKILL')
      for (let waited = 0; waited < KILL_MS && (await isRunning()); waited += 100) await wait(100)
      return !(await isRunning())
    },
  }
}
