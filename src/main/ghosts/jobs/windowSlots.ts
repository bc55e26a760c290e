/*
 * Lets plug-ins reach the user through the app's windows. Each slot checks the manifest first,
 * then the message and how often the plug-in asks, and at last pushes an event or opens a page. A
 * question stays open by its request id until an answer, a closed window, the time limit or an
 * abort settles it. Dots are kept on disk, while open questions, rate marks and the session in use
 * live in memory. The returned object is for the app itself, and its dispose ends the serving and
 * settles what is still open.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import {
  type GhostNotice,
  type GhostUnread,
  ghostJobChannels,
  type HiddenGhostTask,
} from '@marnu/maker-shared/channels'
import { isGhostPreviewUrl } from '@marnu/maker-shared/ghosts/hosts'
import { isRecord } from '@marnu/maker-shared/records'
import type { Shell } from '../../../shell/types'
import { requireBoolean, requireString } from '../../foundation/arguments'
import { steadyNow } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { refusal } from '../runtime/slots'
import { PluginTaskError } from '../tasks/taskError'
import type { GhostSlots, InstalledGhost, InstalledGhosts } from '../types'
import { createAllowance } from './allowance'
import {
  BADGES,
  MAX_BUTTON_CHARS,
  MAX_INTERVAL_MS,
  MAX_NAME_CHARS,
  MAX_NOTICE_CHARS,
  MAX_PROMPT_CHARS,
  MAX_QUESTION_CHARS,
  MAX_SUMMARY_CHARS,
  MAX_UNREAD,
  MIN_INTERVAL_MS,
  NOTICE_EVERY_MS,
  PREVIEW_EVERY_MS,
  QUESTION_LIMIT_MS,
  QUESTIONS,
} from './limits'
import { createSmallFile } from './smallFile'
import { paragraphsOf, wordsOf } from './words'

export interface WindowSlotsOptions {
  readonly shell: { readonly windows: Pick<Shell['windows'], 'all' | 'focused'> }
  readonly owner: Pick<OwnerWork, 'push'>
  readonly ownerDir: string
  readonly router: Pick<Router, 'serve'>
  readonly installed: Pick<InstalledGhosts, 'find' | 'onChanged'>
  readonly slots: GhostSlots
  /** The user works in another session now. */
  readonly onSessionInUse: (sessionId: string | null) => void
  readonly listHiddenTasks: (ghostKey: string) => Promise<readonly HiddenGhostTask[]>
  readonly revealTasks: (ghostKey: string) => Promise<void>
  /** In a tab behind the one that the user reads. */
  readonly showPage: (sessionId: string, url: string) => Promise<void>
  readonly log: Logger
}

/**
 * Only notices that name a text by key, which the app uses for its own words. Without a tone,
 * notice takes "success".
 */
type HostNotice = Pick<Extract<GhostNotice, { textKey: string }>, 'textKey' | 'textArgs'> &
  Partial<Pick<GhostNotice, 'tone'>>

const { ghostJobs } = ghostJobChannels
const TONES = ['success', 'info', 'warning', 'error'] as const
const DONE = { ok: true } as const
const undeclared = (ability: string) =>
  refusal('PERMISSION_DENIED', `The manifest of this plug-in does not declare "${ability}".`)
/**
 * Its code and message also serve for the errors that askForTasks throws.
 */
const NOBODY = refusal('NOT_AVAILABLE', 'No window of the app is open.')

/**
 * Says who speaks, in each notice, question and draft. The icon field is left out where there is
 * none.
 */
const about = ({ key: ghostKey, manifest: { name }, iconDataUrl }: InstalledGhost) => ({
  ...{ ghostKey, name },
  ...(iconDataUrl && { iconDataUrl }),
})

/** Notices, dots, questions, pages and proposals of plug-ins, as the windows show them. */
export function createWindowSlots(options: WindowSlotsOptions) {
  const { shell, owner, ownerDir, router, installed, slots, onSessionInUse, log } = options
  // When each plug-in last got one through. Notices, the app's own notices, pages and proposals
  // have separate maps, so that one kind does not hold up another.
  const noticedAt = new Map<string, number>()
  /** Of what the app says about them: a plug-in that talks on must not drown it. */
  const toldAt = new Map<string, number>()
  const previewedAt = new Map<string, number>()
  const proposedAt = new Map<string, number>()
  /** By request. */
  const questions = new Map<string, { readonly ghostKey: string; readonly answer: (confirmed: boolean) => void }>()
  const asking = createAllowance(QUESTIONS)
  const marking = createAllowance(BADGES)
  // Null until a window reports a session, and again once a window reports that there is none.
  let sessionInUse: string | null = null

  // Tests and notes in one step, so it belongs after the checks that may still refuse. A refused
  // call does not prolong the wait: with 3,000 ms, calls at 0, 2,000 and 3,000 pass, fail and
  // pass.
  function isTooSoon(last: Map<string, number>, ghostKey: string, everyMs: number): boolean {
    const before = last.get(ghostKey)
    const now = steadyNow()
    if (before !== undefined && now - before < everyMs) return true
    last.set(ghostKey, now)
    return false
  }

  /** The window in which the user is, else the main one. */
  function windowInUse() {
    const windows = shell.windows.all().filter((window) => window.isAlive())
    // Where neither a focused nor a main window is found, the first living one will do. Undefined
    // means that there is none.
    return shell.windows.focused() ?? windows.find(({ label }) => label === 'main') ?? windows[0]
  }

  // Notices

  slots.add('notify-request', ({ ghost, message }) => {
    if (!ghost.manifest.notify) return undeclared('notify')
    const text = wordsOf(message.text, MAX_NOTICE_CHARS)
    if (!text) return refusal('INVALID_REQUEST', 'text must say something')
    if (isTooSoon(noticedAt, ghost.key, NOTICE_EVERY_MS)) return refusal('RATE_LIMITED', 'Too many notices.')
    // An unknown or missing tone does not refuse the notice but becomes "info".
    const tone = TONES.find((known) => known === message.tone) ?? 'info'
    owner.push(ghostJobs.onNotice, { ...about(ghost), tone, text })
    return DONE
  })

  // Dots

  const unread = createSmallFile(path.join(ownerDir, 'ghost-unread.json'), parseUnread)
  // A dot may stay in the file while its plug-in is switched off or no longer declares badges. It
  // is filtered out only here, so it shows again when both are back.
  const listUnread = () => unread.read().filter(({ ghostKey }) => isShown(installed.find(ghostKey)))
  // Sets the dot of one plug-in, or removes it if no entry is given. The old entry goes out first,
  // so that a plug-in has at most one.
  function changeUnread(ghost: string, entry?: GhostUnread): void {
    const others = unread.read().filter(({ ghostKey }) => ghostKey !== ghost)
    // Equal lengths mean that it had no dot, so there is nothing to write or to tell.
    if (!entry && others.length === unread.read().length) return
    // The newest stands first, so that the limit of 50 cuts off the oldest.
    unread.write([...(entry ? [entry] : []), ...others].slice(0, MAX_UNREAD))
    // Follows the write: if that throws, no window hears of a dot that was not kept.
    owner.push(ghostJobs.onUnread, listUnread())
  }
  // Switching a plug-in on or off changes what listUnread lets through although the file stays the
  // same, so the windows need the list again.
  const stopFollowing = installed.onChanged(() => {
    if (unread.read().length) owner.push(ghostJobs.onUnread, listUnread())
  })

  slots.add('badge-request', ({ ghost, message }) => {
    if (!ghost.manifest.badge) return undeclared('badge')
    if (typeof message.unread !== 'boolean') return refusal('INVALID_REQUEST', 'unread must be true or false')
    // Taking a dot back always works, and costs nothing where there is none.
    if (message.unread && !marking.take(ghost.key)) return refusal('RATE_LIMITED', 'Too many dots.')
    const summary = wordsOf(message.summary, MAX_SUMMARY_CHARS)
    const entry = { ghostKey: ghost.key, at: Date.now(), ...(summary && { summary }) }
    try {
      changeUnread(ghost.key, message.unread ? entry : undefined)
      return DONE
    } catch (error) {
      log.warn('ghost unread 落盘失败', { ghostId: ghost.key, error: errorText(error) })
      return refusal('INTERNAL', 'The dot could not be kept.')
    }
  })

  // Questions

  type Question =
    | { readonly kind: 'tasks' }
    | { readonly kind: 'own'; body: string; confirmText: string; cancelText: string; isDangerous: boolean }

  /** Null: there is nobody to ask. Undefined: the question has gone without an answer. */
  async function ask(
    ghost: InstalledGhost,
    question: Question,
    signal?: AbortSignal,
  ): Promise<boolean | null | undefined> {
    // The question belongs to this one window and ends when it closes, even if others are open.
    const window = windowInUse()
    if (!window) return null
    const requestId = randomUUID()
    const ends = [timeLimit(QUESTION_LIMIT_MS), ...(signal ? [signal] : [])]
    // Both do nothing until the promise below fills them in, so that the finally block can use
    // them in any case.
    let giveUp = () => {}
    let stopWatching = () => {}
    try {
      return await new Promise<boolean | undefined>((resolve) => {
        // Registered before the push, so that an answer finds its question however fast it comes.
        questions.set(requestId, { ghostKey: ghost.key, answer: resolve })
        giveUp = () => resolve(undefined)
        stopWatching = window.on('closed', giveUp)
        for (const end of ends) end.addEventListener('abort', giveUp, { once: true })
        // A signal that has already aborted sends no further event, so it is looked at directly,
        // and the question is not pushed at all.
        if (signal?.aborted) return giveUp()
        owner.push(ghostJobs.onQuestion, { ...about(ghost), requestId, windowId: window.id, ...question })
      })
    } finally {
      stopWatching()
      for (const end of ends) end.removeEventListener('abort', giveUp)
      // answerQuestion removes the entry itself. If it is still here, the question ended in
      // another way, and the windows must be told to take it down.
      if (questions.delete(requestId)) owner.push(ghostJobs.onQuestionDismissed, { requestId })
    }
  }

  slots.add('confirm-request', async ({ ghost, message, signal }) => {
    if (!ghost.manifest.confirm) return undeclared('confirm')
    const body = paragraphsOf(message.body, MAX_QUESTION_CHARS)
    if (!body) return refusal('INVALID_REQUEST', 'body must ask something')
    // A question from askForTasks counts as open too. Nothing is awaited between this look and the
    // entry that ask makes, so two requests at the same moment can't both pass.
    if ([...questions.values()].some(({ ghostKey }) => ghostKey === ghost.key)) {
      return refusal('RATE_LIMITED', 'Another question of this plug-in is still open.')
    }
    if (!asking.take(ghost.key)) return refusal('RATE_LIMITED', 'Too many questions.')
    // map gives an array of unknown length, hence the cast back to a pair.
    const [confirmText, cancelText] = [message.confirmText, message.cancelText].map((text) =>
      wordsOf(text, MAX_BUTTON_CHARS),
    ) as [string, string]
    const question = { kind: 'own', body, confirmText, cancelText, isDangerous: message.danger === true } as const
    const confirmed = await ask(ghost, question, signal)
    // No answer counts as a no: false and undefined both give confirmed: false. Only null, where
    // no window was there, is refused.
    return confirmed === null ? NOBODY : { ok: true, confirmed: confirmed === true }
  })

  // Pages

  slots.add('preview-request', async ({ ghost, message }) => {
    if (!ghost.manifest.preview) return undeclared('preview')
    const { url } = message
    if (!isGhostPreviewUrl(ghost.manifest.preview.hosts, url)) {
      return refusal('PERMISSION_DENIED', 'The address is not on a host that the manifest names for previews.')
    }
    // A page needs a session to open in and an app that has the focus. Checked before the rate, so
    // that this refusal does not start the five seconds of waiting.
    if (sessionInUse === null || !shell.windows.focused()) {
      return refusal('NOT_FOCUSED', 'The user is in no session of the app now.')
    }
    if (isTooSoon(previewedAt, ghost.key, PREVIEW_EVERY_MS)) return refusal('RATE_LIMITED', 'Too many pages.')
    try {
      await options.showPage(sessionInUse, url)
      return DONE
    } catch (error) {
      return refusal('NOT_AVAILABLE', errorText(error))
    }
  })

  // Schedules

  slots.add('schedule-request', ({ ghost, message }) => {
    if (!ghost.manifest.agent?.schedule) return undeclared('agent.schedule')
    const name = wordsOf(message.name, MAX_NAME_CHARS)
    const prompt = paragraphsOf(message.prompt, MAX_PROMPT_CHARS)
    const { intervalMs } = message
    // Both ends are allowed: 300,000 and 86,400,000 ms pass, and NaN fails.
    const isInterval = typeof intervalMs === 'number' && intervalMs >= MIN_INTERVAL_MS && intervalMs <= MAX_INTERVAL_MS
    // A missing interval is fine and stays out of the draft, but one out of range refuses the
    // proposal.
    if (!name || !prompt || (intervalMs !== undefined && !isInterval)) {
      return refusal('INVALID_REQUEST', 'name and prompt are needed, and an intervalMs is five minutes to a day')
    }
    if (isTooSoon(proposedAt, ghost.key, NOTICE_EVERY_MS)) return refusal('RATE_LIMITED', 'Too many proposals.')
    // Schedules have their screen in the main window.
    const windows = shell.windows.all().filter(({ label }) => label === 'main')
    // The focused main window goes first, then the first one. Unlike in windowInUse, no other kind
    // of window will do.
    const window = windows.find((one) => one.isFocused()) ?? windows[0]
    if (!window) return NOBODY
    const draft = { name, prompt, ...(isInterval && { intervalMs }) }
    // Only a draft goes to the window; nothing is scheduled here.
    owner.push(ghostJobs.onScheduleDraft, { ...about(ghost), windowId: window.id, draft })
    return DONE
  })

  const stopServing = router.serve(ghostJobChannels, {
    ghostJobs: {
      answerQuestion(_caller, id, isConfirmed) {
        const requestId = requireString(id, 'requestId')
        const confirmed = requireBoolean(isConfirmed, 'confirmed')
        const question = questions.get(requestId)
        // Removed before the answer is given, so that ask sends no dismissal afterwards and a
        // second answer finds nothing. The window then gets handled: false.
        questions.delete(requestId)
        question?.answer(confirmed)
        return { handled: question !== undefined }
      },
      listUnread,
      // Takes the same path as a plug-in that takes its own dot back, so marking twice writes only
      // once.
      markRead: (_caller, key) => changeUnread(requireString(key, 'ghostKey')),
      listHiddenTasks: (_caller, key) => options.listHiddenTasks(requireString(key, 'ghostKey')),
      revealTasks: (_caller, key) => options.revealTasks(requireString(key, 'ghostKey')),
      noteSessionInUse(_caller, id) {
        const next = id === null ? null : requireString(id, 'sessionId')
        if (next === sessionInUse) return
        // Set before the call, so that a listener that asks for sessionInUse already gets the new
        // one.
        sessionInUse = next
        onSessionInUse(next)
      },
    },
  })

  return {
    /** What the app has to say about a plug-in. Nothing for one that is gone. */
    notice(ghostKey: string, { textKey, textArgs, tone = 'success' }: HostNotice): void {
      const ghost = installed.find(ghostKey)
      if (!ghost || isTooSoon(toldAt, ghostKey, NOTICE_EVERY_MS)) return
      // Only the values are shortened; the names stay, as the text refers to them by key.
      const args = Object.entries(textArgs ?? {}).map(([name, text]) => [name, wordsOf(text, MAX_NOTICE_CHARS)])
      const said = { tone, textKey, ...(textArgs && { textArgs: Object.fromEntries(args) }) }
      owner.push(ghostJobs.onNotice, { ...about(ghost), ...said })
      log.info('ghost host notice shown', { ghostId: ghostKey, textKey })
    },
    /** Whether it may start tasks. Fails where nobody is there to ask, or to answer: that is no refusal. */
    async askForTasks(ghost: InstalledGhost, signal?: AbortSignal): Promise<boolean> {
      const isAllowed = await ask(ghost, { kind: 'tasks' }, signal)
      if (isAllowed === null) throw new PluginTaskError(NOBODY.errorCode, NOBODY.message)
      if (isAllowed === undefined) throw new PluginTaskError(NOBODY.errorCode, 'The user has not answered.')
      return isAllowed
    },
    /** The one in which the user works. */
    sessionInUse: () => sessionInUse,
    forget: (ghostKey: string) => changeUnread(ghostKey),
    dispose(): void {
      stopServing()
      stopFollowing()
      // Gives each open question a no, so that its caller does not wait on for the time limit.
      for (const { answer } of questions.values()) answer(false)
    },
  }
}

/**
 * Looks at the plug-in as it is now, not as it was when the dot was set.
 */
const isShown = (ghost: InstalledGhost | undefined) => ghost?.enabled === true && ghost.manifest.badge === true

/**
 * A broken entry is dropped by itself and the others stay; anything but an array counts as no
 * dots.
 */
function parseUnread(stored: unknown): readonly GhostUnread[] {
  if (!Array.isArray(stored)) return []
  return stored.filter(
    (entry): entry is GhostUnread =>
      isRecord(entry) && typeof entry.ghostKey === 'string' && typeof entry.at === 'number',
  )
}
