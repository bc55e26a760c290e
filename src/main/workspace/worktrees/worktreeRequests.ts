/*
 * Serves the page's requests about worktrees, branches and put-away worktrees. Arguments arrive as
 * unknown values and are checked here before the manager or a git helper gets them. Failures that
 * the page is expected to explain become answers or IPC errors with a code; others are passed on
 * as they are, except in `create`, which turns them into a `failed` answer. The caller gets back
 * the function that `router.serve` returns.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import {
  type CreateWorktreeAnswer,
  type CreateWorktreeFailure,
  type PutAwayWorktree,
  worktreeChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Unsubscribe } from '../../../shell/types'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { PATH_REFUSED_TEXT, type PathGuard } from '../../foundation/requests'
import type { Router } from '../../foundation/router'
import { compareCheckouts } from './branches/checkouts'
import { joinBranches } from './branches/joinBranches'
import { CreateWorktreeError } from './create'
import { prepareHandOff } from './handOff'
import { HandOverError } from './handOver'
import type { RecycleRecord } from './journal'
import type { WorktreeManager } from './manager'
import { isPutAway, stateOf } from './overview'
import { WorktreeKeptError } from './remove'
import { detectCwd, findBaseRepo, listBranches } from './repositories'
import { NamespaceTakenError } from './worktreeNames'

/**
 * One to 64 letters, digits, `_` or `-`; a dot or a slash is refused.
 */
const SESSION_ID = /^[A-Za-z0-9_-]{1,64}$/

export interface WorktreeRequestDeps {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly manager: WorktreeManager
  readonly isPathAllowed: PathGuard
  /** Whether a turn runs in this checkout, and not in a worktree below it. */
  readonly isAgentAtWork: (checkout: string) => boolean
}

export function registerWorktreeRequests(deps: WorktreeRequestDeps): Unsubscribe {
  const { router, manager, isPathAllowed, isAgentAtWork } = deps
  const requireFolder = (value: unknown): string => {
    const folder = requireString(value, 'folder', { maxLength: 4096 })
    if (!path.isAbsolute(folder)) throwIpcError('INVALID_PARAMS', 'a folder needs its full path')
    if (!isPathAllowed(folder)) throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
    return path.resolve(folder)
  }

  async function create(value: unknown): Promise<CreateWorktreeAnswer> {
    // The arguments are checked outside the `try`: a malformed request is thrown as an error,
    // while what goes wrong later comes back as an answer with `ok: false`.
    const request = requireObject(value, 'worktree')
    const sessionId = requireSessionId(request.sessionId)
    const folder = requireFolder(request.baseRepo)
    const name = requireString(request.name, 'name', { allowEmpty: true, maxLength: 256 })
    const sourceBranch = requireString(request.sourceBranch, 'sourceBranch', { maxLength: 1024 })
    try {
      const detected = await detectCwd(folder)
      const place = await findBaseRepo(folder, detected)
      if (!place) return refuse(detected.gitInstalled ? 'no-repository' : 'git-missing', folder)
      let told = 0
      const made = await manager.create({ sessionId, baseRepo: place.baseRepo, name, sourceBranch }, (percent) => {
        // Progress only goes up for the page: of 10, 30, 20, 40 it gets 10, 30 and 40. A report of
        // 0 is not sent, as `told` starts there.
        if (percent > told) router.push(worktreeChannels.worktrees.onCreateProgress, { sessionId, percent })
        told = Math.max(told, percent)
      })
      // The request may have named a folder inside the repository, so the working folder is found
      // separately and can differ from the worktree's own path.
      const workingDir = await manager.folderIn(made, place.subfolder)
      return { ok: true, meta: { name: made.name, branch: made.branch, path: made.path, workingDir } }
    } catch (error) {
      if (error instanceof CreateWorktreeError) return refuse(error.kind, error.message)
      if (error instanceof NamespaceTakenError) return refuse('namespace-taken', error.message)
      // An abort is known by the error's name, not by a class. It must come before the last line,
      // which would report it as `failed`.
      if (error instanceof Error && error.name === 'AbortError') return refuse('cancelled', error.message)
      return refuse('failed', errorText(error))
    }
  }

  return router.serve(worktreeChannels, {
    worktrees: {
      detectCwd: (_caller, folder) => detectCwd(requireFolder(folder)),
      listBranches: (_caller, repository) => listBranches(requireFolder(repository)),
      async suggestName(_caller, repository) {
        const folder = requireFolder(repository)
        const place = await findBaseRepo(folder, await detectCwd(folder))
        // An empty name tells the page that the folder belongs to no repository that could be
        // found.
        return { name: place ? await manager.suggestName(place.baseRepo) : '' }
      },
      create: (_caller, worktree) => create(worktree),
      async discardPrecreated(_caller, worktree) {
        const request = requireObject(worktree, 'worktree')
        const folder = request.path === undefined ? undefined : requireString(request.path, 'path', { maxLength: 4096 })
        return { status: await manager.discardPrecreated(requireSessionId(request.sessionId), folder) }
      },
      prepareSession: (_caller, sessionId) => manager.prepareSession(requireSessionId(sessionId)),
      async handOver(_caller, sessionId) {
        try {
          return { ok: true, ...(await manager.handOver(requireSessionId(sessionId))) }
        } catch (error) {
          // A refused hand-over is an ordinary answer with its reason; other errors still reach
          // the caller as errors.
          if (error instanceof HandOverError) return { ok: false, reason: error.reason }
          throw error
        }
      },
      async moveSession(_caller, sessionId, target) {
        const workingDir = requireFolder(target)
        // A path that can't be looked up counts as no folder, and so does a file. This is settled
        // before the manager moves the session.
        const isFolder = (await stat(workingDir).catch(() => undefined))?.isDirectory()
        if (!isFolder) throwIpcError('NOT_FOUND', `there is no folder ${workingDir}`)
        await manager.moveSession(requireSessionId(sessionId), workingDir)
        return { workingDir }
      },
      prepareHandOff(_caller, workingDir) {
        const folder = requireString(workingDir, 'workingDir', { allowEmpty: true, maxLength: 4096 })
        // `requireFolder` would refuse an empty or relative name, so only a full path goes through
        // it; the others are passed on as they came.
        return prepareHandOff(manager, path.isAbsolute(folder) ? requireFolder(folder) : folder)
      },
    },
    branches: {
      checkouts: (_caller, folder) => compareCheckouts(requireFolder(folder)),
      join(_caller, value) {
        const order = requireObject(value, 'order')
        const seen = requireObject(order.seen, 'seen')
        const kind = requireEnum(order.kind, ['merge', 'rebase'], 'kind')
        // Both commits that the caller saw go along with the order. `into` has to be an allowed
        // folder, `from` is plain text.
        const commits = { into: requireString(seen.into, 'seen.into'), from: requireString(seen.from, 'seen.from') }
        const from = requireString(order.from, 'from', { maxLength: 1024 })
        return joinBranches({ kind, into: requireFolder(order.into), from, seen: commits }, isAgentAtWork)
      },
    },
    worktreeRecycle: {
      list: async () => (await manager.listRecords()).flatMap(toPutAway),
      async control(_caller, value) {
        const order = requireObject(value, 'order')
        const id = requireString(order.id, 'id', { maxLength: 64 })
        const action = requireEnum(order.action, ['retry', 'restore', 'put-away', 'delete'], 'action')
        if (action === 'retry') return manager.retry(id)
        // Only a literal `true` makes a trial; with anything else the order is carried out.
        // `retry` has returned by now, so the flag has no effect on it.
        const isTrial = order.isTrial === true
        if (action === 'put-away') return (isTrial ? manager.tryPutAway(id) : manager.putAway(id)).catch(refuseKept)
        if (action === 'delete') {
          const seen = requireString(order.version, 'version', { maxLength: 64 })
          const answer = isTrial ? manager.tryDelete(id, seen) : manager.deleteForGood(id, seen)
          // A trial needs the version as well, and both ways answer `stale` alike. The return here
          // matters: without it a delete would run on into the restore below.
          if ((await answer.catch(refuseKept)) !== 'stale') return
          return throwIpcError('STALE_DIFF', 'the worktree has changed since')
        }
        // Only `restore` gets this far: `requireEnum` lets four actions through, and the other
        // three have returned or thrown.
        if ((await manager.restore(id)) === 'missing') throwIpcError('NOT_FOUND', 'nothing is left of this worktree')
      },
      overview: () => manager.list(),
      size: (_caller, id) => manager.measure(requireString(id, 'id', { maxLength: 64 })),
      loss: (_caller, id) => manager.readLoss(requireString(id, 'id', { maxLength: 64 })),
    },
  })
}

const refuse = (kind: CreateWorktreeFailure, message: string) => ({ ok: false, error: { kind, message } }) as const

/** The page names the reason in the user's words. */
function refuseKept(error: unknown): never {
  // Just this error gets a code. Since the function never returns, a `catch` with it leaves the
  // type of the answer unchanged.
  if (error instanceof WorktreeKeptError) return throwIpcError('PRECONDITION_FAILED', error.message)
  throw error
}

function requireSessionId(value: unknown): string {
  const sessionId = requireString(value, 'sessionId')
  return SESSION_ID.test(sessionId) ? sessionId : throwIpcError('INVALID_PARAMS', 'this is no id of a session')
}

function toPutAway(record: RecycleRecord): PutAwayWorktree[] {
  // An empty or one-element list lets `flatMap` filter and convert in one go.
  if (!isPutAway(record)) return []
  const { meta, failures, reason } = record
  // The id is the generation, not the session: a session may get a later worktree, and an order
  // must not hit that one instead.
  const facts = { id: meta.generation, sessionId: meta.sessionId, name: meta.name, path: meta.path }
  return [{ ...facts, state: stateOf(record), failures, reason: reason ?? null }]
}
