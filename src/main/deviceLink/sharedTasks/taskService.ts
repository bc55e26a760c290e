/*
 * Asks the service about shared sessions and turns its loosely typed answers into checked values.
 * Each request goes through one helper, which translates failures. Answers that describe a session
 * then pass through one reader, which insists on three ids and has fallbacks for the rest. Closing
 * a session and removing a member count as done when the service no longer knows the target, so
 * both can be repeated.
 */
import { isIpcErrorCode, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import { errorCode, errorText } from '../../foundation/errorCode'
import { type AskDirectory, throwDirectoryError } from '../controller/directory'

/** What the service knows of a session that several people are in. */
export interface TaskDetail {
  readonly sharedTaskId: string
  readonly sessionId: string
  readonly title: string
  readonly isOpen: boolean
  /** Rises with each change. */
  readonly revision: number
  readonly hostDeviceId: string
  readonly ownerName: string
  readonly guests: readonly TaskGuest[]
}

export interface TaskGuest {
  readonly memberId: string
  readonly name: string
  readonly deviceIds: readonly string[]
}

const TASKS = '/api/device-link/shared-tasks'
const MAX_GUESTS = 200

export type TaskService = ReturnType<typeof createTaskService>

/** The service that knows who is in which session, and makes the invitations. */
export function createTaskService(askService: AskDirectory) {
  // A GET goes out without options, so a `body` given with it would be dropped. Errors are
  // translated here, before callers add their own `catch`.
  const ask = (path: string, method: 'GET' | 'POST' | 'DELETE', body: object = {}) =>
    askService(`${TASKS}${path}`, method === 'GET' ? {} : { method, body }).catch(throwServiceError)
  // Escaped, so that an id can't add a path segment or a query: `a/b` becomes `/a%2Fb`.
  const pathOf = (sharedTaskId: string) => `/${encodeURIComponent(sharedTaskId)}`
  return {
    open: async (sessionId: string, title: string) => readDetail(await ask('', 'POST', { sessionId, title })),
    get: async (sharedTaskId: string) => readDetail(await ask(pathOf(sharedTaskId), 'GET')),
    async invite(sharedTaskId: string): Promise<string> {
      const { invitation } = recordOf(await ask(`${pathOf(sharedTaskId)}/invitations`, 'POST'))
      return textOf(invitation) ?? throwIpcError('INTERNAL', 'the service has made no invitation')
    },
    join: async (invitation: string, displayName: string) =>
      readDetail(await ask('/join', 'POST', { invitation, displayName })),
    /** What is gone already is as good as closed or removed. */
    close: (sharedTaskId: string) => ask(`${pathOf(sharedTaskId)}/close`, 'POST').catch(passOverMissing),
    remove: (sharedTaskId: string, memberId: string) =>
      ask(`${pathOf(sharedTaskId)}/members/${encodeURIComponent(memberId)}`, 'DELETE').catch(passOverMissing),
  }
}

/**
 * An error keeps its code and text only if the code starts with `SHARED_TASK_` and
 * `isIpcErrorCode` accepts it. Any other goes on to the directory's own translation.
 */
function throwServiceError(error: unknown): never {
  const code = errorCode(error)
  if (code?.startsWith('SHARED_TASK_') && isIpcErrorCode(code)) throwIpcError(code, errorText(error))
  throwDirectoryError(error)
}

/** The service knows of no such session, or nothing that this user may know. */
export const isMissing = (error: unknown): boolean => errorCode(error) === 'NOT_FOUND'

/**
 * Sees the error as `ask` has translated it. Anything but a missing target is thrown on unchanged.
 */
function passOverMissing(error: unknown): void {
  if (!isMissing(error)) throw error
}

function readDetail(value: unknown): TaskDetail {
  const { sharedTaskId, sessionId, hostDeviceId, title, status, revision, ownerAccountId, ...told } = recordOf(value)
  const [id, session, host] = [textOf(sharedTaskId), textOf(sessionId), textOf(hostDeviceId)]
  // Later requests are built from these ids, so an answer without one of them is refused as a
  // whole.
  if (!id || !session || !host) throwIpcError('INTERNAL', 'the service has told nothing of the shared session')
  // Serves the owner's name and those of the guests. If a member has two labels, the later one
  // wins.
  const names = new Map(
    recordsIn(told.memberLabels).map(({ memberId, displayName }) => [memberId, sanitizeSourceName(displayName)]),
  )
  return {
    ...{ sharedTaskId: id, sessionId: session, hostDeviceId: host, isOpen: status === 'active' },
    title: sanitizeSourceName(title),
    revision: typeof revision === 'number' ? revision : 0,
    ownerName: names.get(ownerAccountId) || '',
    guests: recordsIn(told.guests)
      .slice(0, MAX_GUESTS)
      .flatMap(({ memberId, deviceIds }) => {
        const id = textOf(memberId)
        // Left out after the cut to `MAX_GUESTS`, so entries without an id still use up room: 10
        // of them among the first 200 leave 190 guests.
        if (!id) return []
        const devices = Array.isArray(deviceIds) ? deviceIds.filter((one) => typeof one === 'string') : []
        // `||` also catches a name that is empty after cleaning. A guest `member-12345` without a
        // name is then shown as `member-1`.
        return [{ memberId: id, name: names.get(memberId) || id.slice(0, 8), deviceIds: devices }]
      }),
  }
}
