/*
 * Answers the requests on the review channels. Each handler checks its payload, and those for a
 * session look up that session's scope. Reading is then passed to the worker and changing to the
 * write functions, which share the same worker and scope lookup. Opening a file and choosing a
 * folder are done here, because they need the opener and the dialogs. Disposing ends the serving
 * and the worker together.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { reviewChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { Shell } from '../../../shell/types'
import { requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { assertTrustedAppRendererEvent, type Caller, type Router } from '../../foundation/router'
import type { HostText } from '../../foundation/types'
import { RepoContainedPathError, resolveRepoContainedRealPath } from './repository'
import type { RepositoryWorker } from './repositoryWorker'
import * as parse from './reviewArguments'
import { createReviewWrites } from './reviewWrites'
import { resolveReviewScope } from './scope'

export { createRepositoryThread, type RepositoryWorker } from './repositoryWorker'

export interface ReviewOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox' | 'openDirectory'>
  readonly opener: Pick<Shell['opener'], 'openPath'>
  readonly text: HostText
  /** Ends with the review. */
  readonly worker: RepositoryWorker
}

/** Shows what has changed in the repository of a session, and stages, discards, commits and pushes it. */
export function createReview(options: ReviewOptions): { dispose(): void } {
  const { captureOwner, router, dialogs, opener, text, worker } = options
  // The scope is looked up anew for each request and not kept here.
  const resolve = (sessionId: string) => resolveReviewScope(sessionId, captureOwner)
  const writes = createReviewWrites(resolve, worker, text)

  // The returned function ends the serving and is called on disposal.
  const stop = router.serve(reviewChannels, {
    review: {
      data: answer(async (sessionId, payload) =>
        worker.askForPage('data', await resolve(sessionId), sessionId, parse.readDiffOptions(payload)),
      ),
      branchDiff: answer(async (sessionId, payload) => {
        // The base is checked before the scope is looked up, so a bad one is refused without that
        // work. The diff options are read only afterwards.
        const baseRef = parse.readBranchBaseRef(payload.baseRef)
        return worker.askForPage('branchDiff', await resolve(sessionId), baseRef, parse.readDiffOptions(payload))
      }),
      branchCommits: answer(async (sessionId, payload) => {
        const baseRef = parse.readBranchBaseRef(payload.baseRef)
        return worker.askForPage('branchCommits', await resolve(sessionId), baseRef)
      }),
      commitDiff: answer(async (sessionId, payload) => {
        const oid = parse.requireCommitOid(payload.oid, 'oid')
        return worker.askForPage('commitDiff', await resolve(sessionId), oid, parse.readDiffOptions(payload))
      }),
      fileDiff: answer(async (sessionId, payload) => {
        const request = parse.parseFileDiffPayload(payload)
        return worker.askForPage('fileDiff', await resolve(sessionId), request)
      }),
      imagePreview: answer(async (sessionId, payload) => {
        const file = parse.parsePreviewPayload(payload, 'image')
        return worker.askForPage('imagePreview', await resolve(sessionId), file)
      }),
      markdownPreview: answer(async (sessionId, payload) => {
        const file = parse.parsePreviewPayload(payload, 'markdown')
        return worker.askForPage('markdownPreview', await resolve(sessionId), file)
      }),
      openFile: answer((sessionId, payload) => openFile(sessionId, parse.requireSafeGitPath(payload.path, 'path'))),
      // This request names a folder and no session, so it can't go through answer, which insists
      // on a session id. It also needs the caller, whose window owns the dialogs.
      selectWorkspace: (caller, value) =>
        selectWorkspace(caller, requireString(requireObject(value, 'payload').currentPath, 'currentPath')),
      discardLoss: answer(async (sessionId, payload) => {
        // Takes the state that the user saw along with the targets, as the writing requests do.
        const [seen, targets] = [parse.parseSeen(payload), parse.parseTargets(payload)]
        return worker.askForPage('discardLoss', await resolve(sessionId), seen, targets)
      }),
      stageFiles: answer((sessionId, payload) => {
        const targets = parse.parseTargets(payload)
        return writes.stageFiles(sessionId, parse.parseSeen(payload), parse.parseAction(payload), targets)
      }),
      stageHunk: answer((sessionId, payload) =>
        writes.stageHunk(sessionId, parse.parseSeen(payload), parse.parseHunkPayload(payload)),
      ),
      commit: answer((sessionId, payload) =>
        writes.commit(sessionId, parse.parseSeen(payload), parse.parseCommitPayload(payload)),
      ),
      push: answer((sessionId, payload) =>
        writes.push(sessionId, parse.parseSeen(payload), parse.parsePushConfirmation(payload)),
      ),
    },
  })

  async function openFile(sessionId: string, name: string): Promise<void> {
    const { repoRoot } = await resolve(sessionId)
    if (repoRoot === null) {
      return throwIpcError('PRECONDITION_FAILED', 'No git repository is available for this session')
    }
    // A path refused by the containment check becomes an answer the caller can tell apart; other
    // errors, such as those of the file system, go on unchanged.
    const file = await resolveRepoContainedRealPath(repoRoot, name).catch((error) => {
      if (error instanceof RepoContainedPathError) throwIpcError('PRECONDITION_FAILED', error.message)
      throw error
    })
    // Folders are refused here, before the path reaches the opener.
    if (!(await fs.stat(file)).isFile()) throwIpcError('PRECONDITION_FAILED', 'Path is not a file')
    const problem = await opener.openPath(file.toString())
    // The opener reports failure by returning a text, not by throwing; an empty one means that
    // nothing went wrong.
    if (problem) throwIpcError('INTERNAL', problem)
  }

  /** Lets the user choose the folder that is reviewed. */
  async function selectWorkspace(caller: Caller, currentPath: string): Promise<string | null> {
    // Has to come first, so that no dialog opens for a caller that fails the check.
    assertTrustedAppRendererEvent(caller)
    const { window } = caller
    const title = text('review.workspaceSelection.title')
    const choice = await dialogs.showMessageBox({
      type: 'question',
      title,
      message: text('review.workspaceSelection.message'),
      detail: currentPath,
      buttons: [
        text('review.workspaceSelection.current'),
        text('review.workspaceSelection.choose'),
        text('review.workspaceSelection.cancel'),
      ],
      defaultId: 1,
      cancelId: 2,
      parent: window,
    })
    // The choice is the position in the list of buttons: 0 keeps the current folder, 1 goes on to
    // the folder dialog, 2 cancels. The window may have closed while the question was open, and
    // then there is nobody left to answer.
    if (!window.isAlive() || choice === 2) return null
    if (choice === 0) return currentPath
    // Starts one level up, so that the current folder is seen among its neighbours: for /work/app
    // the dialog opens in /work.
    const chosen = await dialogs.openDirectory({ title, defaultPath: path.dirname(currentPath), parent: window })
    // The second dialog waits as well, so the window is checked once more.
    return window.isAlive() ? chosen : null
  }

  return {
    dispose() {
      // Serving stops first, so that no new request reaches a worker that has ended.
      stop()
      worker.dispose()
    },
  }
}

/** Every request is a record that names its session. */
function answer<T>(work: (sessionId: string, payload: JsonRecord) => Promise<T>) {
  // Not async: what the two checks throw leaves the handler at once and not as a rejected promise.
  // The caller is dropped, so handlers built this way can't depend on the window that asked.
  return (_caller: Caller, value: unknown): Promise<T> => {
    const payload = requireObject(value, 'payload')
    return work(parse.requireSessionId(payload), payload)
  }
}
