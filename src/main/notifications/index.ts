import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import type { ScheduleNews } from '@marnu/maker-shared/channels'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { AppWindow, Shell } from '../../shell/types'
import type { Accounts } from '../accounts'
import type { InputCoordinator } from '../engine'
import { type Clock, systemClock } from '../foundation/clock'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { HostText, Logger } from '../foundation/types'
import { IS_LISTED, type SessionRecords } from '../sessions'
import { createAttention } from './attention'
import { answerInPlace } from './notificationAnswers'
import { createNotificationSettings } from './notificationSettings'
import { composeToast, lineOf, type ToldSession } from './toast'
import { type Notice, Notices } from './turnNotices'

export interface TurnNotificationsDeps {
  readonly userDataDir: string
  readonly shell: {
    readonly windows: Pick<Shell['windows'], 'all' | 'focused'>
    readonly notifications: Shell['notifications']
    readonly badge: Shell['badge']
  }
  readonly router: Pick<Router, 'serve'>
  readonly accounts: Pick<Accounts, 'onOwnerOpened'>
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'onTurnEnded' | 'questions'>
  readonly coordinator: Pick<InputCoordinator, 'getProjection' | 'onProjection' | 'follow'>
  readonly onScheduleNews: (listener: (news: ScheduleNews) => void) => void
  /** Some want it in a chat, too, or only there. */
  readonly tellChats: (news: readonly { readonly sessionId: string; readonly text: string }[]) => void
  readonly text: HostText
  readonly showsSession: (window: AppWindow, sessionId: string) => boolean
  /** Brings the main window forward, at this session. */
  readonly openInMainWindow: (sessionId: string) => void
  readonly clock?: Clock
  readonly log?: Logger
}

/** Tells on the desktop that an agent is done, has failed or waits for the user, who is elsewhere. */
export function createTurnNotifications(deps: TurnNotificationsDeps) {
  const { shell, router, captureOwner, records, coordinator, text } = deps
  const { clock = systemClock, log = createLogger('notifications') } = deps
  const settings = createNotificationSettings(deps.userDataDir, router)
  const attention = createAttention({ router, badge: shell.badge, windows: shell.windows.all })
  /** The questions of each session that nobody has answered. */
  const openQuestions = new Map<string, Map<string, InteractionRequest>>()
  /** By session: the message that is on its way to the agent, or was taken. */
  const onTheirWay = new Map<string, string>()
  let isMissing = false
  const notices = new Notices(clock, (news) => {
    tell(news).catch((error) => log.warn('a notification was not shown', { error }))
  })

  /** The main window tells which sessions it marks; another one shows only its own. */
  function isSeen(sessionId: string): boolean {
    const window = shell.windows.focused()
    if (window?.label === 'main') return attention.isMarked(sessionId)
    return window !== undefined && deps.showsSession(window, sessionId)
  }

  async function tell(news: ReadonlyMap<string, Notice>): Promise<void> {
    const owner = captureOwner()
    const told = await readTitles(owner, news)
    for (const session of told) attention.markSessionNeedsAttention(session.id)
    if (told.length && owner.isCurrent()) {
      deps.tellChats(told.map((session) => ({ sessionId: session.id, text: lineOf(session, text) })))
    }
    const [first, ...others] = told
    if (!first || !settings.isEnabled()) return
    const { sessionId, ...toast } = composeToast([first, ...others], text)
    const onClick = () => {
      if (owner.isCurrent()) show(sessionId)
    }
    const answering = others.length ? {} : answerTo(owner, sessionId)
    const isShown = await shell.notifications.show({ ...toast, ...answering, onClick })
    if (!isShown && !isMissing) log.warn('this desktop shows no notifications')
    isMissing = !isShown
  }

  function answerTo(owner: OwnerWork, sessionId: string) {
    const [request, ...others] = openQuestions.get(sessionId)?.values() ?? []
    return answerInPlace(others.length ? undefined : request, text, (answers) => {
      if (!request || !owner.isCurrent()) return
      try {
        records.questions.answer('user', sessionId, request.requestId, { kind: 'ask_user_question', answers })
      } catch {
        // It was answered already, or nobody waits for it any more.
        show(sessionId)
      }
    })
  }

  async function tellOfSchedule({ name, kind, sessionId }: ScheduleNews): Promise<void> {
    // A run without a session has a notice in the main window, whatever that shows.
    const isKnown = sessionId ? isSeen(sessionId) : shell.windows.focused()?.label === 'main'
    if (!settings.isEnabled() || isKnown) return
    const owner = captureOwner()
    const onClick = () => {
      // Their screen stands beside the sessions.
      if (owner.isCurrent()) show(sessionId ?? 'scheduled')
    }
    await shell.notifications.show({ title: `${BRAND_NAME} · ${name}`, body: text(`schedules.news.${kind}`), onClick })
  }

  function show(sessionId: string): void {
    const window = shell.windows.all().find((one) => one.label !== 'main' && deps.showsSession(one, sessionId))
    if (!window) deps.openInMainWindow(sessionId)
    else window.focus().catch((error) => log.warn('the window of a session did not come forward', { error }))
  }

  const goesOn = (sessionId: string) => coordinator.getProjection(sessionId).activeClientId !== null

  function noteFailure(sessionId: string): void {
    const isNews = () => !goesOn(sessionId) && !isSeen(sessionId)
    notices.add(sessionId, { kind: 'failed', owner: captureOwner(), isNews })
  }

  const stops = createStops()
  stops.add(
    settings.dispose,
    attention.dispose,
    // Nobody sees whose sessions they were.
    deps.accounts.onOwnerOpened(() => attention.forgetAll),
    records.onTurnEnded((session, { kind, willResume }) => {
      const { id } = session
      // A turn that was stopped may end with an error.
      const isStopped = kind === 'cancelled' || coordinator.getProjection(id).queueAbortPending
      if (isStopped || willResume || session.hasStartedClosing()) return
      if (kind === 'error') return noteFailure(id)
      // The question that still waits was told, or will be.
      if (openQuestions.has(id)) return
      const isNews = () => !goesOn(id) && !session.isTurnRunning() && !isSeen(id)
      notices.add(id, { kind: 'done', owner: captureOwner(), isNews })
    }),
    // A message that never reached its agent has no turn that could end. What an earlier run left behind is no news.
    coordinator.onProjection(({ sessionId, activeClientId }) => {
      if (activeClientId === null || onTheirWay.get(sessionId) === activeClientId) return
      onTheirWay.set(sessionId, activeClientId)
      void coordinator.follow(sessionId, activeClientId).then(({ kind, wasTaken }) => {
        if (onTheirWay.get(sessionId) === activeClientId) onTheirWay.delete(sessionId)
        if (kind === 'error' && !wasTaken) noteFailure(sessionId)
      })
    }),
    records.questions.onAsked(({ sessionId, request }) => {
      const open = openQuestions.get(sessionId) ?? new Map<string, InteractionRequest>()
      openQuestions.set(sessionId, open.set(request.requestId, request))
      // Who knows of one finds the others beside it.
      if (open.size > 1) return
      const isNews = () => openQuestions.has(sessionId) && !isSeen(sessionId)
      notices.add(sessionId, { kind: 'needs-reply', owner: captureOwner(), isNews })
    }),
    records.questions.onSettled(({ sessionId, request: { requestId } }) => {
      const open = openQuestions.get(sessionId)
      open?.delete(requestId)
      if (open?.size === 0) openQuestions.delete(sessionId)
    }),
  )

  deps.onScheduleNews((news) => {
    tellOfSchedule(news).catch((error) => log.warn('a notification was not shown', { error }))
  })

  return {
    dispose() {
      stops.dispose()
      notices.dispose()
    },
  }
}

/** How long after its end a scheduled run is told of at the latest. */
const RUN_NEWS_MS = 15_000

/**
 * Only of sessions that the user finds in the list: others have views of their own. How a scheduled run went its schedule
 * tells.
 */
async function readTitles(owner: OwnerWork, news: ReadonlyMap<string, Notice>): Promise<ToldSession[]> {
  const rows = await owner.db.query<{ readonly id: string; readonly title: string; readonly isRun: 0 | 1 }>(
    `SELECT id, title, EXISTS (SELECT 1 FROM schedule_runs
       WHERE session_id = sessions.id AND coalesce(finished_at, ?) >= ?) AS isRun FROM sessions
     WHERE id IN (SELECT value FROM json_each(?)) AND status = 'active' AND ${IS_LISTED}`,
    [Date.now(), Date.now() - RUN_NEWS_MS, JSON.stringify([...news.keys()])],
  )
  return rows.flatMap(({ id, title, isRun }) => {
    const notice = news.get(id)
    return notice && !(isRun && notice.kind !== 'needs-reply') ? [{ id, title, kind: notice.kind }] : []
  })
}
