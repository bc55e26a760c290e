import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { type ActiveSession, type MessagePage, sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SessionStatus } from '@marnu/maker-shared/sessionRecords'
import type { Unsubscribe } from '../../../shell/types'
import { requireBoolean, requireEnum, requireInteger, requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { PendingInteractions } from '../interactions/pendingInteractions'
import { MAX_MESSAGE_PAGE, MAX_RECENT_WORKDIRS, MAX_SESSION_PAGE, SESSION_READ_BATCH_LIMIT } from '../limits'
import type { TurnPersister } from '../persister/turnPersister'
import type { EventDelivery } from '../pipeline/eventDelivery'
import { selectMessagePage } from '../rows/messageQueries'
import { toSessionMessage } from '../rows/messageRow'
import { selectSession, selectSessionListRows, selectSessionsByIds } from '../rows/sessionQueries'
import { type CreateSessionDeps, createStoredSession } from './createSession'
import type { LeftoverDeps } from './deletedSession'
import { listErrorTailPendingRows } from './errorTails'
import { searchConversations } from './searchConversations'
import { pinSession } from './sessionPins'
import { changeSessionSettings, createChangeOrder, parseSettingsPatch, type SettingsSide } from './sessionSettings'
import { changeSessionStatus, type LiveSide } from './sessionStatus'
import { renameSession } from './sessionTitle'

export interface SessionRequestDeps extends CreateSessionDeps, LeftoverDeps {
  readonly router: Pick<Router, 'handle'>
  readonly captureOwner: CaptureOwner
  readonly persister: TurnPersister
  readonly interactions: PendingInteractions
  readonly delivery: EventDelivery
  /** Nothing until the session host is attached. */
  readonly live: () => LiveSide | undefined
  readonly restartAfterTurn: SettingsSide['restartAfterTurn']
}

const STATUSES = ['active', 'archived', 'deleted'] as const satisfies readonly SessionStatus[]

/** Serves what windows and linked devices ask about sessions and their messages. The answer takes all of it back. */
export function registerSessionRequests(deps: SessionRequestDeps): Unsubscribe {
  const { router, captureOwner, interactions, live, restartAfterTurn } = deps
  const { maker, localDb } = sessionChannels
  const { sessions, conversations, messages, recentWorkdirs } = localDb
  const inOrder = createChangeOrder()
  const requireHost = () => live()?.host ?? throwIpcError('PRECONDITION_FAILED', 'the agents are not ready yet')

  const registered = [
    router.handle(maker.createSession, (caller, options) => createStoredSession(deps, captureOwner(), caller, options)),
    router.handle(maker.listActive, () => listActiveSessions(deps)),
    router.handle(maker.getCapabilities, (_, kind) =>
      requireHost().getCapabilities(requireEnum(kind, AGENT_KINDS, 'agentKind')),
    ),
    router.handle(maker.listAvailableAgents, () => live()?.host.listAvailableAgents() ?? []),
    router.handle(maker.setSessionSettings, (_, id, value) => {
      const sessionId = requireString(id, 'sessionId')
      const patch = parseSettingsPatch(value)
      const owner = captureOwner()
      const side = { host: live()?.host, restartAfterTurn }
      return inOrder(sessionId, () => changeSessionSettings(owner, side, sessionId, patch))
    }),
    router.handle(maker.resolveInteraction, (_, id, requestId, decision) =>
      interactions.resolve(requireString(id, 'sessionId'), requireString(requestId, 'requestId'), decision),
    ),
    router.handle(maker.listPendingInteractions, (_, id) => interactions.list(requireString(id, 'sessionId'))),

    router.handle(sessions.get, (_, id) => selectSession(captureOwner().db, requireString(id, 'sessionId'))),
    router.handle(sessions.getMany, (_, ids) => selectSessionsByIds(captureOwner().db, requireSessionIds(ids))),
    router.handle(sessions.list, (_, options) => selectSessionListRows(captureOwner().db, parseSessionPage(options))),
    router.handle(sessions.rename, (_, id, title) =>
      renameSession(captureOwner(), requireString(id, 'sessionId'), title),
    ),
    router.handle(sessions.setStatus, (_, id, status) =>
      changeSessionStatus(
        captureOwner(),
        live(),
        requireString(id, 'sessionId'),
        requireEnum(status, STATUSES, 'status'),
        deps,
      ),
    ),
    router.handle(sessions.setPinned, (_, id, isPinned) =>
      pinSession(captureOwner(), requireString(id, 'sessionId'), requireBoolean(isPinned, 'isPinned')),
    ),
    router.handle(sessions.errorTailPending, () => listErrorTailPendingRows(captureOwner().db)),
    router.handle(conversations.search, (_, request) => searchConversations(captureOwner(), request)),
    router.handle(messages.list, (_, id, options) => listMessages(deps, requireString(id, 'sessionId'), options)),

    router.handle(recentWorkdirs.list, async () => {
      const rows = await captureOwner().db.query<{ path: string }>(
        'SELECT path FROM recent_workdirs ORDER BY last_used_at DESC, path LIMIT ?',
        [MAX_RECENT_WORKDIRS],
      )
      return rows.map(({ path }) => path)
    }),
    router.handle(recentWorkdirs.remove, async (_, workdir) => {
      const path = requireString(requireObject(workdir, 'workdir').path, 'path')
      const { changes } = await captureOwner().db.exec('DELETE FROM recent_workdirs WHERE path = ?', [path])
      return { deleted: changes > 0 }
    }),
  ]
  return () => {
    for (const takeBack of registered) takeBack()
  }
}

function listActiveSessions({ live, persister, delivery }: SessionRequestDeps): readonly ActiveSession[] {
  // The open texts hold all that was said until now, so nothing of it may arrive after them.
  delivery.flush()
  const sessions = live()?.host.listActiveSessions() ?? []
  return sessions.map((session) => {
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

async function listMessages(deps: SessionRequestDeps, sessionId: string, value: unknown): Promise<MessagePage> {
  const { captureOwner, persister, delivery } = deps
  const options = requireObject(value, 'options')
  const limit = requireInteger(options.limit, 'limit', { min: 1, max: MAX_MESSAGE_PAGE })
  const before = options.before === undefined ? null : requireString(options.before, 'before')
  const page = await selectMessagePage(captureOwner().db, sessionId, limit, before)
  if (!page) throwIpcError('NOT_FOUND', 'History is unavailable')
  // A row that still streams is up to a second behind.
  delivery.flush(sessionId)
  const open = new Map(persister.find(sessionId)?.texts.open.map((text) => [text.clientId, text.text]))
  const messages = page.rows.map((row) => {
    const text = open.get(row.clientId)
    const message = toSessionMessage(text === undefined ? row : { ...row, content: text })
    return text === undefined ? message : { ...message, isStreaming: true }
  })
  return { messages, hasMore: page.hasMore }
}

function requireSessionIds(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > SESSION_READ_BATCH_LIMIT) {
    throwIpcError('INVALID_PARAMS', `sessionIds must be an array of at most ${SESSION_READ_BATCH_LIMIT} ids`)
  }
  return value.map((id: unknown) => requireString(id, 'sessionId'))
}

function parseSessionPage(value: unknown) {
  const options = requireObject(value, 'options')
  const cursor = options.before === undefined ? null : requireObject(options.before, 'before')
  return {
    status: requireEnum(options.status, STATUSES, 'status'),
    limit: requireInteger(options.limit, 'limit', { min: 1, max: MAX_SESSION_PAGE }),
    before: cursor && { updatedAt: requireTime(cursor.updatedAt), id: requireString(cursor.id, 'before.id') },
  }
}

function requireTime(value: unknown): number {
  const time = Date.parse(requireString(value, 'before.updatedAt'))
  return Number.isFinite(time) ? time : throwIpcError('INVALID_PARAMS', 'before.updatedAt must be a time')
}
