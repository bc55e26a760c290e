/*
 * Decides what follows when the main window is closed: the app goes on without it, or it quits. A
 * stored answer is applied at once; without one, a page is asked, and a message box steps in if no
 * page reports in time that it shows the question. A page answers by storing the setting through
 * the router, and that answer takes effect while a close is still undecided. Windows and Linux
 * keep separate answers, and macOS has no question at all.
 */
import { type LinuxCloseBehavior, type WindowsCloseBehavior, windowChannels } from '@marnu/maker-shared/channels'
import type { AppWindow, Shell } from '../../../shell/types'
import { requireBoolean, requireEnum } from '../arguments'
import { errorText } from '../errorCode'
import type { OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import type { WindowBehaviorSettings } from '../settings'
import type { HostText, Logger } from '../types'
import { createCloseBehaviorPromptFallbackController } from './closeQuestion'

/** How long the pages of other windows have to show the question before a message box does. */
const QUESTION_DELAY_MS = 1500

export type CloseBehavior = WindowsCloseBehavior | LinuxCloseBehavior
export type WindowBehaviorStore = Pick<OverrideSettingsFile<WindowBehaviorSettings>, 'read' | 'writePatch'>

export interface CloseBehaviorOptions {
  readonly shell: Pick<Shell, 'facts' | 'windows' | 'dialogs'>
  readonly router: Router
  readonly settings: WindowBehaviorStore
  readonly t: HostText
  readonly log: Logger
  /** The app stays, with its window out of the way. */
  readonly keepRunning: () => void
  readonly bringForward: () => void
  /** False when the user would rather let the agents finish. */
  readonly quitUnlessBusy: () => Promise<boolean>
  /**
   * Undefined while there is none; the message box then opens without a parent.
   */
  readonly mainWindow: () => AppWindow | undefined
}

/** What it means that the user closed the main window: the stored answer, or a question while there is none. */
export function createCloseBehavior(options: CloseBehaviorOptions) {
  const { shell, router, settings, t, log } = options
  const rules = rulesOf(shell.facts.platform)
  // Null both on macOS and while the user has given no answer.
  const readBehavior = () => rules?.read(settings) ?? null
  // True from a close without a stored answer until some answer is applied or a main window opens.
  // Meanwhile a newly stored setting counts as the answer to that close.
  let isUndecided = false

  function apply(behavior: CloseBehavior): void {
    isUndecided = false
    if (behavior === 'quit') void quit()
    else options.keepRunning()
  }

  async function quit(): Promise<void> {
    // If asking fails, that counts as a no: the app stays and comes forward, so that it isn't left
    // running out of sight.
    const isQuitting = await options.quitUnlessBusy().catch((error) => {
      log.error('the question about quitting could not be asked', { error: errorText(error) })
      return false
    })
    if (!isQuitting) options.bringForward()
  }

  async function askInMessageBox(): Promise<CloseBehavior> {
    // Without rules nothing gets as far as asking, since a close on macOS is settled before; the
    // Linux texts merely fill the gap for the types.
    const { background, backgroundButton, detail } = rules ?? platformRules.linux
    const parent = options.mainWindow()
    const answer = await shell.dialogs.showMessageBox({
      type: 'question',
      title: t('settings.windowBehavior.closePrompt.title'),
      message: t('settings.windowBehavior.closePrompt.message'),
      detail: t(detail),
      buttons: [t(backgroundButton), t('settings.windowBehavior.closeBehavior.quit')],
      defaultId: 0,
      cancelId: 0,
      ...(parent ? { parent } : {}),
    })
    // The buttons count from 0: 1 is quitting. Dismissing the box gives the cancelId 0, the same
    // as choosing the background, so it can't end the app.
    return answer === 1 ? 'quit' : background
  }

  const question = createCloseBehaviorPromptFallbackController<CloseBehavior>({
    readBehavior,
    showRendererPrompt: () => rules && router.push(rules.requested, undefined),
    showNativePrompt: askInMessageBox,
    persistBehavior: (behavior) => rules?.write(settings, behavior === 'quit'),
    applyBehavior: apply,
    schedule(run) {
      // With a window open, its page has 1500 ms to report that it shows the question. With none
      // left, nobody could, and the box comes without delay.
      const timer = setTimeout(run, shell.windows.all().length ? QUESTION_DELAY_MS : 0)
      return () => clearTimeout(timer)
    },
    onError(error) {
      log.error('the question about closing could not be asked', { error: errorText(error) })
      options.bringForward()
    },
  })

  // Runs after each stored setting. If no close is waiting, as when the user just changes a
  // preference, the setting is kept but nothing quits or hides; a setting cleared to null decides
  // nothing either.
  function applyLateAnswer(): void {
    const behavior = readBehavior()
    if (isUndecided && behavior) apply(behavior)
  }

  const stopRequests = registerWindowBehaviorRequests(router, settings, question.acknowledge, applyLateAnswer)

  return {
    mainWindowClosed(): void {
      // Without rules, on macOS, the app simply keeps running and no setting is read.
      const behavior = rules ? readBehavior() : 'minimize'
      if (behavior) apply(behavior)
      else {
        isUndecided = true
        question.request()
      }
    },
    /** The page that showed the question may have gone with this window. */
    otherWindowClosed(): void {
      // Once a page has shown the question, its timer is gone, so this request schedules a new
      // one, now without delay. A timer that is still pending is kept as it is.
      if (isUndecided && !shell.windows.all().length) question.request()
    },
    /** There is a main window again, so nothing is left to decide. */
    mainWindowOpened(): void {
      // This takes the effect from late answers of pages; a scheduled message box is called off by
      // endQuestion, after which the question isn't asked again.
      isUndecided = false
    },
    endQuestion: question.dispose,
    dispose(): void {
      question.dispose()
      stopRequests()
    },
  }
}

/**
 * The literal types kept by "as const" let the compiler check these strings as text keys and
 * behaviors. Both entries need the same members, because the code above uses them without asking
 * for the platform.
 */
const platformRules = {
  win32: {
    background: 'tray',
    backgroundButton: 'settings.windowBehavior.closeBehavior.tray',
    detail: 'settings.windowBehavior.closePrompt.detail',
    requested: windowChannels.windowBehavior.onWindowsCloseBehaviorRequested,
    read: (settings: WindowBehaviorStore): CloseBehavior | null => settings.read().windowsCloseBehavior,
    // Patches the field of its own platform and leaves the other one alone.
    write: (settings: WindowBehaviorStore, quits: boolean) =>
      settings.writePatch({ windowsCloseBehavior: quits ? 'quit' : 'tray' }),
  },
  linux: {
    background: 'minimize',
    backgroundButton: 'settings.windowBehavior.closeBehavior.minimize',
    detail: 'settings.windowBehavior.closePrompt.linuxDetail',
    requested: windowChannels.windowBehavior.onLinuxCloseBehaviorRequested,
    read: (settings: WindowBehaviorStore): CloseBehavior | null => settings.read().linuxCloseBehavior,
    write: (settings: WindowBehaviorStore, quits: boolean) =>
      settings.writePatch({ linuxCloseBehavior: quits ? 'quit' : 'minimize' }),
  },
} as const

/** Null on macOS, where closing a window never ends an app and nobody is asked. */
function rulesOf(platform: 'darwin' | 'win32' | 'linux') {
  return platform === 'darwin' ? null : platformRules[platform]
}

function registerWindowBehaviorRequests(
  router: Router,
  settings: WindowBehaviorStore,
  onQuestionShown: () => void,
  onAnswer: () => void,
): () => void {
  // The channels of both platforms are served everywhere. Storing the answer of the other platform
  // has no effect on a waiting close, which reads its own.
  return router.serve(windowChannels.windowBehavior, {
    setSwallowActivationClick: (_caller, enabled) =>
      settings.writePatch({ swallowActivationClick: requireBoolean(enabled, 'enabled') }),
    getWindowsCloseBehavior: () => settings.read().windowsCloseBehavior,
    setWindowsCloseBehavior(_caller, value) {
      // Null takes the answer back, so that the next close asks again.
      const behavior = value === null ? null : requireEnum(value, ['tray', 'quit'], 'behavior')
      settings.writePatch({ windowsCloseBehavior: behavior })
      // Must come after the write: the listener gets no value and reads the stored one.
      onAnswer()
      return behavior
    },
    getLinuxCloseBehavior: () => settings.read().linuxCloseBehavior,
    setLinuxCloseBehavior(_caller, value) {
      const behavior = value === null ? null : requireEnum(value, ['minimize', 'quit'], 'behavior')
      settings.writePatch({ linuxCloseBehavior: behavior })
      onAnswer()
      return behavior
    },
    windowsCloseBehaviorShown: () => onQuestionShown(),
    linuxCloseBehaviorShown: () => onQuestionShown(),
  })
}
