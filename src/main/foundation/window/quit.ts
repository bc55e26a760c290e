import type { Shell, Unsubscribe } from '../../../shell/types'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import type { HostText, Logger } from '../types'
import { createQuitWatchdog } from './quitWatchdog'

const QUIT_BUDGET_MS = 10_000
/** What the steps that come last are sure to get of the budget. */
const LAST_STEPS_SHARE = 0.3
const WATCHDOG_GRACE_MS = 5000

type QuitStep = () => void | Promise<void>

interface QuitStepOptions {
  /** For what the other steps still write into, such as the database. */
  readonly last?: boolean
}

export interface ShutdownWatcher {
  began?(reason: string): void
  completed?(): void
}

export interface QuitOptions {
  readonly shell: Pick<Shell, 'lifecycle' | 'facts' | 'paths' | 'dialogs'>
  readonly t: HostText
  readonly log?: Logger
}

/** Everything that has to end properly joins here by name. No step can hold up the quit. */
export function createQuit({ shell, t, log = createLogger('quit') }: QuitOptions) {
  const { lifecycle } = shell
  const steps = createQuitSteps(log)
  const watchdog = createQuitWatchdog({ platform: shell.facts.platform, tempDir: shell.paths.temp, log })
  const watchers = new Set<ShutdownWatcher>()
  const activities = new Map<string, () => boolean>()
  let shutdown: Promise<void> | undefined
  let question: Promise<boolean> | undefined

  function tellWatchers(tell: (watcher: ShutdownWatcher) => void): void {
    for (const watcher of watchers) {
      try {
        tell(watcher)
      } catch (error) {
        log.error('a watcher of the shutdown failed', { error: errorText(error) })
      }
    }
  }

  async function runShutdown(timeoutMs: number, reason: string): Promise<void> {
    watchdog.arm(timeoutMs + WATCHDOG_GRACE_MS)
    log.info(`beginShutdown timeoutMs=${timeoutMs} reason=${reason}`)
    tellWatchers((watcher) => watcher.began?.(reason))
    await steps.run(timeoutMs)
    log.info('runQuitDisposers completed')
    tellWatchers((watcher) => watcher.completed?.())
  }

  /** Begins the one shutdown; whoever comes later gets the same promise. It never fails. */
  function beginShutdown(timeoutMs: number, reason: string): Promise<void> {
    shutdown ??= runShutdown(timeoutMs, reason)
    return shutdown
  }

  const busyActivities = () => [...activities].flatMap(([name, isBusy]) => (isBusy() ? [name] : []))

  const stopListening = lifecycle.onBeforeQuit(() =>
    beginShutdown(QUIT_BUDGET_MS, process.exitCode ? 'uncaught-exception' : 'app-quit'),
  )

  return {
    onQuit: steps.add,
    runQuitDisposers: steps.run,
    beginShutdown,
    isShuttingDown: () => shutdown !== undefined,
    watchShutdown(watcher: ShutdownWatcher): Unsubscribe {
      watchers.add(watcher)
      return () => watchers.delete(watcher)
    },
    /** A reason not to end or relaunch the app without a question: work that it would cut off. */
    addActivity(name: string, isBusy: () => boolean): Unsubscribe {
      if (activities.has(name)) throw new Error(`two activities with the name ${name}`)
      activities.set(name, isBusy)
      return () => activities.delete(name)
    },
    busyActivities,
    /** Quits, and asks first while something is at work. False when the user wants it to stay. */
    async quitFromTray(): Promise<boolean> {
      if (busyActivities().length > 0) {
        question ??= confirmQuit(shell, t).finally(() => {
          question = undefined
        })
        if (!(await question)) return false
      }
      lifecycle.quit()
      return true
    },
    dispose: stopListening,
  }
}

export type Quit = ReturnType<typeof createQuit>

function createQuitSteps(log: Logger) {
  const waiting = new Map<string, { readonly step: QuitStep; readonly last: boolean }>()

  async function runStep(name: string, step: QuitStep): Promise<void> {
    try {
      await step()
    } catch (error) {
      log.error(`quit step failed: ${name}`, { error: errorText(error) })
    }
  }

  /** Side by side; what isn't done in time is left behind. */
  async function runTogether(last: boolean, timeoutMs: number): Promise<void> {
    const unfinished = new Set<string>()
    const running = [...waiting].flatMap(([name, entry]) => {
      if (entry.last !== last) return []
      waiting.delete(name)
      unfinished.add(name)
      return [runStep(name, entry.step).then(() => unfinished.delete(name))]
    })
    if (!running.length) return
    let timer: NodeJS.Timeout | undefined
    const timeout = new Promise((resolve) => {
      timer = setTimeout(resolve, timeoutMs)
    })
    await Promise.race([Promise.all(running), timeout])
    clearTimeout(timer)
    if (unfinished.size) log.warn(`quit steps did not end in time: ${[...unfinished].join(', ')}`)
  }

  return {
    add(name: string, step: QuitStep, { last = false }: QuitStepOptions = {}): Unsubscribe {
      if (waiting.has(name)) throw new Error(`two quit steps with the name ${name}`)
      const entry = { step, last }
      waiting.set(name, entry)
      return () => {
        if (waiting.get(name) === entry) waiting.delete(name)
      }
    },
    /** Runs every step once; steps that have run are forgotten. */
    async run(timeoutMs: number): Promise<void> {
      const end = Date.now() + timeoutMs
      await runTogether(false, timeoutMs * (1 - LAST_STEPS_SHARE))
      await runTogether(true, Math.max(end - Date.now(), 0))
    },
  }
}

async function confirmQuit({ dialogs }: Pick<Shell, 'dialogs'>, t: HostText): Promise<boolean> {
  const answer = await dialogs.showMessageBox({
    type: 'warning',
    title: t('titleBar.closeConfirm.title'),
    message: t('titleBar.closeConfirm.title'),
    detail: t('titleBar.closeConfirm.description'),
    buttons: [t('titleBar.closeConfirm.cancel'), t('titleBar.closeConfirm.confirm')],
    defaultId: 0,
    cancelId: 0,
  })
  return answer === 1
}
