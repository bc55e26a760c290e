/*
 * Registers the handlers for session, message, activity and search channels on the router, and
 * hands back one function that undoes it all. A request's untyped arguments are checked here or in
 * the function it is passed to, and the work is then done with the owner captured for that
 * request. Some handlers also need the session host, which may not be attached yet. The helpers
 * below the registration build the answers for recent folders and active sessions, and turn raw
 * page options into checked ones.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { isFolder } from '@marnu/host-files/places'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import {
  type ActiveSession,
  conversationSearchChannels,
  sessionActivityChannels,
  sessionChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import type { Unsubscribe } from '../../../shell/types'
import { speakerOf } from '../../engine'
import { requireBoolean, requireEnum, requireInteger, requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Caller, Router } from '../../foundation/router'
import type { DbClient } from '../../localDb'
import type { SessionActivities } from '../activity/sessionActivities'
import type { OpenRequests } from '../interactions/openRequests'
import {
  MAX_KNOWN_WORKDIRS,
  MAX_PAGE_BYTES_AFAR,
  MAX_RECENT_WORKDIRS,
  MAX_SESSION_PAGE,
  SESSION_READ_BATCH_LIMIT,
  WORKDIR_LOOK_MS,
} from '../limits'
import type { TurnPersister } from '../persister/turnPersister'
import type { EventDelivery } from '../pipeline/eventDelivery'
import { selectSession, selectSessionListRows, selectSessionsByIds } from '../rows/sessionQueries'
import { type CreateSessionDeps, createStoredSession } from './createSession'
import type { LeftoverDeps } from './deletedSession'
import { listErrorTailPendingRows } from './errorTails'
import { findInConversation } from './findInConversation'
import { dismissError, getMessages, listMessages } from './messageRequests'
import { searchConversations } from './searchConversations'
import { setExtraDirs, setWritableDirs } from './sessionDirectories'
import { pinSession } from './sessionPins'
import { type ChangeSettings, parseSettingsPatch } from './sessionSettings'
import { changeSessionStatus, type LiveSide } from './sessionStatus'
import { renameSession } from './sessionTitle'

export interface SessionRequestDeps extends CreateSessionDeps, LeftoverDeps {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly persister: TurnPersister
  readonly interactions: OpenRequests
  readonly activity: Pick<SessionActivities, 'read' | 'see'>
  readonly delivery: EventDelivery
  /** Nothing until the session host is attached. */
  readonly live: () => LiveSide | undefined
  readonly changeSettings: ChangeSettings
  readonly onStatusChanged: (session: SessionRow) => void
  readonly empty: (owner: OwnerWork, session: SessionRow) => Promise<void>
}

/**
 * Both a status change and a page request are checked against this list. The satisfies clause
 * proves that each entry is a SessionStatus, not that each SessionStatus is listed.
 */
const STATUSES = ['active', 'archived', 'deleted'] as const satisfies readonly SessionStatus[]

/** Serves what windows and linked devices ask about sessions and their messages. The answer takes all of it back. */
export function registerSessionRequests(deps: SessionRequestDeps): Unsubscribe {
  // live stays a function and is called again for each request, so a host that is attached after
  // registration is found.
  const { router, captureOwner, interactions, live } = deps
  const { maker, localDb } = sessionChannels
  // For requests that can't be answered without a host. Others read live() themselves and make do
  // with undefined, as listAvailableAgents does with an empty list.
  const requireHost = () => live()?.host ?? throwIpcError('PRECONDITION_FAILED', 'the agents are not ready yet')
  /** The others of this tree are served by whoever sends inputs and shows windows. */
  const liveChannels = {
    createSession: maker.createSession,
    listActive: maker.listActive,
    getCapabilities: maker.getCapabilities,
    listAvailableAgents: maker.listAvailableAgents,
    setSessionSettings: maker.setSessionSettings,
    setExtraDirs: maker.setExtraDirs,
    setWritableDirs: maker.setWritableDirs,
    resolveInteraction: maker.resolveInteraction,
    listPendingInteractions: maker.listPendingInteractions,
  }

  const messageHandlers = {
    list(caller: Caller, id: unknown, options: unknown) {
      // Only a window gets pages without a byte limit. The limit comes from the kind of caller and
      // not from the options, so a caller can't lift it by asking.
      const bounds = caller.kind === 'window' ? {} : { maxBytes: MAX_PAGE_BYTES_AFAR }
      return listMessages(deps, requireString(id, 'sessionId'), options, bounds)
    },
    getMany: (_: Caller, id: unknown, clientIds: unknown) =>
      getMessages(deps, requireString(id, 'sessionId'), clientIds),
    dismissError: (_: Caller, id: unknown, clientId: unknown) =>
      dismissError(deps, requireString(id, 'sessionId'), requireString(clientId, 'clientId')),
  }

  // Kept apart from the other handlers because both build the same context first, through
  // directoryChange.
  const directoryHandlers = {
    setExtraDirs: (caller: Caller, id: unknown, value: unknown) => setExtraDirs(directoryChange(caller, id), value),
    setWritableDirs: (caller: Caller, id: unknown, value: unknown) =>
      setWritableDirs(directoryChange(caller, id), value),
  }
  // Declared after the handlers that use it, which works because they run only when a request
  // comes in, and by then this const is set.
  const directoryChange = (caller: Caller, id: unknown) => {
    const sessionId = requireString(id, 'sessionId')
    // The host may be undefined here: a change of directories is passed on even while no agents
    // are attached.
    return { owner: captureOwner(), host: live()?.host, grants: deps.grants, caller, sessionId }
  }

  const registered = [
    router.serve(liveChannels, {
      ...directoryHandlers,
      createSession: (caller, options) => createStoredSession(deps, captureOwner(), caller, options),
      listActive: () => listActiveSessions(deps),
      // Throws PRECONDITION_FAILED before the kind is even checked when no host is attached.
      getCapabilities: (_, kind) => requireHost().getCapabilities(requireEnum(kind, AGENT_KINDS, 'agentKind')),
      listAvailableAgents: () => live()?.host.listAvailableAgents() ?? [],
      setSessionSettings: (_, id, value) =>
        deps.changeSettings(requireString(id, 'sessionId'), parseSettingsPatch(value)),
      resolveInteraction(caller, id, requestId, decision) {
        // Both ids are checked before the interaction is touched, so a bad one throws and leaves
        // the request open.
        const [sessionId, request] = [requireString(id, 'sessionId'), requireString(requestId, 'requestId')]
        // A device is passed on simply as 'device'; for the other callers speakerOf works out who
        // is answering.
        interactions.resolve(caller.kind === 'device' ? caller.kind : speakerOf(caller), sessionId, request, decision)
      },
      listPendingInteractions: (_, id) => interactions.list(requireString(id, 'sessionId')),
    }),
    router.serve(localDb, {
      sessions: {
        async get(_, id) {
          // Captured before the wait, so that the wait and the read that follows use the same
          // owner and database.
          const owner = captureOwner()
          const sessionId = requireString(id, 'sessionId')
          // Without this wait the row could be read before the end of a turn is stored in it, and
          // the caller would get the older state.
          await deps.persister.whenEndStored(sessionId, owner)
          return selectSession(owner.db, sessionId)
        },
        getMany: (_, ids) => selectSessionsByIds(captureOwner().db, requireSessionIds(ids)),
        async list(caller, options) {
          const page = parseSessionPage(options)
          // A guest never reaches the general list. It is given at most the one session it belongs
          // to, and an empty list if that session has another status than the page asks for. Limit
          // and cursor are still checked for it, but not applied.
          if (caller.kind !== 'guest') return selectSessionListRows(captureOwner().db, page)
          const rows = await selectSessionsByIds(captureOwner().db, [caller.sessionId])
          return rows.filter(({ status }) => status === page.status)
        },
        rename: (_, id, title) => renameSession(captureOwner(), requireString(id, 'sessionId'), title),
        setStatus(_, id, value) {
          // Checked first, so an unknown status throws before an owner is captured or anything
          // changes.
          const status = requireEnum(value, STATUSES, 'status')
          return changeSessionStatus(captureOwner(), live(), requireString(id, 'sessionId'), status, deps)
        },
        setPinned: (_, id, isPinned) =>
          pinSession(captureOwner(), requireString(id, 'sessionId'), requireBoolean(isPinned, 'isPinned')),
        errorTailPending: () => listErrorTailPendingRows(captureOwner().db),
      },
      messages: messageHandlers,
      recentWorkdirs: {
        list: () => listRecentWorkdirs(captureOwner().db),
        async remove(_, workdir) {
          const path = requireString(requireObject(workdir, 'workdir').path, 'path')
          // A path that isn't stored changes no row, and the answer is then deleted: false rather
          // than an error.
          const { changes } = await captureOwner().db.exec('DELETE FROM recent_workdirs WHERE path = ?', [path])
          return { deleted: changes > 0 }
        },
      },
    }),
    router.serve(sessionActivityChannels, {
      notificationClearSessionAttention: (_, id, kind) =>
        deps.activity.see(requireString(id, 'sessionId'), requireEnum(kind, ['passive', 'explicit'], 'kind')),
      agentIsland: { readSessionSnapshots: () => deps.activity.read() },
    }),
    router.serve(conversationSearchChannels.localDb.conversations, {
      search: (_, request) => searchConversations(captureOwner(), request),
      find: (_, id, request) => findInConversation(captureOwner(), requireString(id, 'sessionId'), request),
    }),
  ]
  // Each serve call returned its own undo function; all of them have to run, or some channels
  // would stay served.
  return () => {
    for (const takeBack of registered) takeBack()
  }
}

/** Those that are there: a folder that comes back, such as one on another disk, is listed again. */
async function listRecentWorkdirs(db: DbClient): Promise<readonly string[]> {
  // This limit bounds how many folders are looked at on disk; the one at the end bounds how many
  // are returned.
  const rows = await db.query<{ path: string }>(
    'SELECT path FROM recent_workdirs ORDER BY last_used_at DESC, path LIMIT ?',
    [MAX_KNOWN_WORKDIRS],
  )
  const known = new Map<string, string>()
  for (const { path } of rows) {
    // Windows paths don't differ by case, so C:\Work and c:\work share one key there. Elsewhere
    // they remain two folders.
    const name = process.platform === 'win32' ? path.toLowerCase() : path
    // Rows come most recently used first, so the first spelling kept is the latest one, and the
    // Map preserves that order.
    if (!known.has(name)) known.set(name, path)
  }
  // The looks run side by side, each against a timer that yields true. A folder whose disk is
  // silent therefore stays in the list, and the whole wait is about WORKDIR_LOOK_MS instead of
  // that time per folder. With ref: false the timers don't keep the process running.
  const places = [...known.values()]
  // A disk that doesn't answer must not keep the others away.
  const areThere = await Promise.all(
    places.map((path) => Promise.race([isFolder(path), wait(WORKDIR_LOOK_MS, true, { ref: false })])),
  )
  // Answers stand at the same index as their paths. Cutting comes after filtering, so missing
  // folders don't use up places in the result.
  return places.filter((_, at) => areThere[at]).slice(0, MAX_RECENT_WORKDIRS)
}

/**
 * Joins what the host knows of its running sessions with what the persister holds in memory.
 * Without a host the list is empty.
 */
function listActiveSessions({ live, persister, delivery }: SessionRequestDeps): readonly ActiveSession[] {
  // The open texts hold all that was said until now, so nothing of it may arrive after them.
  delivery.flush()
  const sessions = live()?.host.listActiveSessions() ?? []
  return sessions.map((session) => {
    // A session may have no transcript; it is then reported with no start time, no running tasks
    // and no open text.
    const transcript = persister.find(session.id)
    const answer = transcript?.texts.openAnswer
    return {
      sessionId: session.id,
      agentKind: session.agentKind,
      isTurnRunning: session.isTurnRunning(),
      turnStartedAtMs: transcript?.turnStartedAt ?? null,
      runningTasks: [...(transcript?.runningTasks.values() ?? [])],
      openText: answer ? { persistId: answer.clientId, text: answer.text } : null,
    }
  })
}

function requireSessionIds(value: unknown): string[] {
  // The length is checked before the single ids, so an oversized list is refused without walking
  // through it. An empty list passes and gives no ids.
  if (!Array.isArray(value) || value.length > SESSION_READ_BATCH_LIMIT) {
    throwIpcError('INVALID_PARAMS', `sessionIds must be an array of at most ${SESSION_READ_BATCH_LIMIT} ids`)
  }
  return value.map((id: unknown) => requireString(id, 'sessionId'))
}

function parseSessionPage(value: unknown) {
  const options = requireObject(value, 'options')
  // No before means the first page, and null is handed on for it. A cursor needs both time and id,
  // since the id tells apart sessions with equal times.
  const cursor = options.before === undefined ? null : requireObject(options.before, 'before')
  return {
    status: requireEnum(options.status, STATUSES, 'status'),
    limit: requireInteger(options.limit, 'limit', { min: 1, max: MAX_SESSION_PAGE }),
    before: cursor && { updatedAt: requireTime(cursor.updatedAt), id: requireString(cursor.id, 'before.id') },
  }
}

function requireTime(value: unknown): number {
  // The cursor carries its time as text and the query takes milliseconds: 1970-01-01T00:00:01Z
  // becomes 1000. Text that can't be read gives NaN, which is refused here before it gets into a
  // query.
  const time = Date.parse(requireString(value, 'before.updatedAt'))
  return Number.isFinite(time) ? time : throwIpcError('INVALID_PARAMS', 'before.updatedAt must be a time')
}
