/*
 * Turns news of sessions and of scheduled runs into desktop notifications, and passes that of
 * sessions on to chats and phones. Session news goes into `Notices`, which hands it to `tell` as a
 * map by session; `tell` looks up the titles, informs chats and phones and shows one toast for
 * all. News of schedules goes to a toast directly. Time passes between an event, its toast and a
 * click, so each step captures the owner first and acts later only if that owner is still current.
 */
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import type { ScheduleNews } from '@marnu/maker-shared/channels'
import type { SessionActivity } from '@marnu/maker-shared/sessionActivity'
import type { AppWindow, Shell } from '../../shell/types'
import type { Accounts } from '../accounts'
import type { SessionNews } from '../deviceLink/types'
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
import { composeToast, lineOf, type NoticeKind, partsOf, type ToldSession } from './toast'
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
  readonly records: Pick<SessionRecords, 'activity' | 'onStatusChanged' | 'questions'>
  readonly onScheduleNews: (listener: (news: ScheduleNews) => void) => void
  /** Some want it in a chat, too, or only there. */
  readonly tellChats: (news: readonly { readonly sessionId: string; readonly text: string }[]) => void
  readonly tellPhones: (news: readonly SessionNews[]) => void
  readonly text: HostText
  /**
   * Asked about windows other than the main one; what the main one shows is known from its marks.
   */
  readonly showsSession: (window: AppWindow, sessionId: string) => boolean
  /** Brings the main window forward, at this session. */
  readonly openInMainWindow: (sessionId: string) => void
  readonly clock?: Clock
  readonly log?: Logger
}

/** Tells on the desktop that an agent is done, has failed or waits for the user, who is elsewhere. */
export function createTurnNotifications(deps: TurnNotificationsDeps) {
  const { shell, router, accounts, captureOwner, records, text } = deps
  const { clock = systemClock, log = createLogger('notifications') } = deps
  const settings = createNotificationSettings(deps.userDataDir, router)
  const attention = createAttention({ router, badge: shell.badge, accounts, captureOwner, records, clock, log })
  // Whether the last toast failed to appear. The warning is written once for a row of failures,
  // and again only after a toast has been shown in between.
  let isMissing = false
  const notices = new Notices(clock, (news) => {
    tell(news).catch((error) => log.warn('a notification was not shown', { error }))
  })

  /** The main window tells which sessions it marks; another one shows only its own. */
  function isSeen(sessionId: string): boolean {
    const window = shell.windows.focused()
    if (window?.label === 'main') return attention.isMarked(sessionId)
    // With no window of the app in focus nothing counts as seen.
    return window !== undefined && deps.showsSession(window, sessionId)
  }

  async function tell(news: ReadonlyMap<string, Notice>): Promise<void> {
    // Captured before the titles are read, since the owner can change during the query.
    const owner = captureOwner()
    const told = await readTitles(owner, news)
    // Nothing is told if no session passed the query. Chats and phones come before the look at the
    // settings: switching off desktop notifications doesn't silence them.
    if (told.length && owner.isCurrent()) {
      deps.tellChats(told.map((session) => ({ sessionId: session.id, text: lineOf(session, text) })))
      deps.tellPhones(told.map((session) => ({ sessionId: session.id, kind: session.kind, ...partsOf(session, text) })))
    }
    const [first, ...others] = told
    if (!first || !settings.isEnabled()) return
    const { sessionId, ...toast } = composeToast([first, ...others], text)
    // A toast can be clicked long after it appeared, when somebody else's sessions are open.
    const onClick = () => {
      if (owner.isCurrent()) show(sessionId)
    }
    // An answer in the toast needs a single session; a toast for several couldn't say whose
    // question is meant.
    const answering = others.length ? {} : answerTo(owner, sessionId)
    const isShown = await shell.notifications.show({ ...toast, ...answering, onClick })
    if (!isShown && !isMissing) log.warn('this desktop shows no notifications')
    isMissing = !isShown
  }

  function answerTo(owner: OwnerWork, sessionId: string) {
    // The questions are read when the toast is made, not when the news came. With two open ones
    // `answerInPlace` gets none, because one reply couldn't say which it belongs to.
    const [request, ...others] = records.questions.list(sessionId)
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
    // Unlike session news, a schedule's news is checked against the windows once, at the moment it
    // comes.
    if (!settings.isEnabled() || isKnown) return
    const owner = captureOwner()
    // A run without a session leads to 'scheduled', which takes the place of a session's id.
    const onClick = () => {
      // Their screen stands beside the sessions.
      if (owner.isCurrent()) show(sessionId ?? 'scheduled')
    }
    await shell.notifications.show({ title: `${BRAND_NAME} · ${name}`, body: text(`schedules.news.${kind}`), onClick })
  }

  function show(sessionId: string): void {
    // A separate window that shows the session is preferred. The main one is left out of the
    // search, because being in focus isn't enough there: it also has to go to the session.
    const window = shell.windows.all().find((one) => one.label !== 'main' && deps.showsSession(one, sessionId))
    if (!window) deps.openInMainWindow(sessionId)
    else window.focus().catch((error) => log.warn('the window of a session did not come forward', { error }))
  }

  function add(sessionId: string, kind: NoticeKind, holds: () => boolean): void {
    // `isNews` is a function so that it judges by the state at the time it is called. A session
    // that the user has opened since the event is no news any more.
    notices.add(sessionId, { kind, owner: captureOwner(), isNews: () => holds() && !isSeen(sessionId) })
  }

  const stops = createStops()
  stops.add(
    settings.dispose,
    attention.dispose,
    records.activity.onChanged(({ sessionId, previous, current }) => {
      // Other phases, and an activity that is gone, give no notice here; questions have their own
      // listener below.
      const kind = current?.phase === 'error' ? 'failed' : current?.phase === 'completed' ? 'done' : undefined
      // An activity can change while its phase stays the same. From 'completed' to 'completed'
      // tells nothing new, from 'running' to 'completed' does.
      if (kind && current?.phase !== previous?.phase) {
        // An agent that finished and was set to work again before the check is 'running' by then,
        // so its 'done' is dropped.
        add(sessionId, kind, () => !AT_WORK.has(records.activity.find(sessionId)?.phase))
      }
    }),
    records.questions.onAsked(({ sessionId }) => {
      // Looked up anew at each call: once all questions of the session are answered, the notice no
      // longer holds.
      const isOpen = () => records.questions.list(sessionId).length > 0
      // Who knows of one finds the others beside it.
      if (records.questions.list(sessionId).length === 1) add(sessionId, 'needs-reply', isOpen)
    }),
  )

  deps.onScheduleNews((news) => {
    tellOfSchedule(news).catch((error) => log.warn('a notification was not shown', { error }))
  })

  return {
    dispose() {
      // The sources stop first, so that none of them adds to `notices` after its end.
      stops.dispose()
      notices.dispose()
    },
  }
}

/**
 * The type admits `undefined` for sessions without an activity. The set doesn't contain it, so
 * such a session counts as not at work and its notice still holds.
 */
const AT_WORK: ReadonlySet<SessionActivity['phase'] | undefined> = new Set(['running', 'needs-interaction'])

/** How long after its end a scheduled run is told of at the latest. */
const RUN_NEWS_MS = 15_000

/**
 * Only of sessions that the user finds in the list: others have views of their own. How a scheduled run went its schedule
 * tells.
 */
async function readTitles(owner: OwnerWork, news: ReadonlyMap<string, Notice>): Promise<ToldSession[]> {
  // A run without an end counts as ending now, so `isRun` is 1 while it lasts. With 15,000 ms, a
  // run that ended 10 seconds ago still gives 1 and one that ended 20 seconds ago gives 0: what
  // the session does later is told like that of any other.
  const rows = await owner.db.query<{ readonly id: string; readonly title: string; readonly isRun: 0 | 1 }>(
    `SELECT id, title, EXISTS (SELECT 1 FROM schedule_runs
       WHERE session_id = sessions.id AND coalesce(finished_at, ?) >= ?) AS isRun FROM sessions
     WHERE id IN (SELECT value FROM json_each(?)) AND status = 'active' AND ${IS_LISTED}`,
    [Date.now(), Date.now() - RUN_NEWS_MS, JSON.stringify([...news.keys()])],
  )
  // Sessions that the query leaves out drop away here, whatever their notice.
  return rows.flatMap(({ id, title, isRun }) => {
    const notice = news.get(id)
    // For a run, 'done' and 'failed' are left to the schedule, but 'needs-reply' stays, since the
    // agent is waiting for the user.
    return notice && !(isRun && notice.kind !== 'needs-reply') ? [{ id, title, kind: notice.kind }] : []
  })
}
