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
import { ImagePreviewDataUrlCache, readImagePreview } from './imagePreviews'
import { readMarkdownPreview } from './markdownPreviews'
import { RepoContainedPathError, resolveRepoContainedRealPath } from './repository'
import {
  readReviewBranchCommits,
  readReviewBranchDiff,
  readReviewCommitDiff,
  readReviewData,
  readReviewFileDiff,
} from './repositoryReads'
import { createReviewWrites } from './repositoryWrites'
import * as parse from './reviewArguments'
import { resolveReviewScope } from './scope'

export { GitRunError, type GitRunOptions, isGitMissingError, runGit, runGitBuffer } from './runGit'

export interface ReviewOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox' | 'openDirectory'>
  readonly opener: Pick<Shell['opener'], 'openPath'>
  readonly text: HostText
}

/** Shows what has changed in the repository of a session, and stages, discards, commits and pushes it. */
export function createReview(options: ReviewOptions): { dispose(): void } {
  const { captureOwner, router, dialogs, opener, text } = options
  const images = new ImagePreviewDataUrlCache()
  const resolve = (sessionId: string) => resolveReviewScope(sessionId, captureOwner)
  const writes = createReviewWrites(resolve, text)

  const stop = router.serve(reviewChannels, {
    review: {
      data: answer(async (sessionId, payload) =>
        readReviewData(sessionId, await resolve(sessionId), parse.readDiffOptions(payload)),
      ),
      branchDiff: answer(async (sessionId, payload) => {
        const baseRef = parse.readBranchBaseRef(payload.baseRef)
        return readReviewBranchDiff(await resolve(sessionId), baseRef, parse.readDiffOptions(payload))
      }),
      branchCommits: answer(async (sessionId, payload) => {
        const baseRef = parse.readBranchBaseRef(payload.baseRef)
        return readReviewBranchCommits(await resolve(sessionId), baseRef)
      }),
      commitDiff: answer(async (sessionId, payload) => {
        const oid = parse.requireCommitOid(payload.oid, 'oid')
        return readReviewCommitDiff(await resolve(sessionId), oid, parse.readDiffOptions(payload))
      }),
      fileDiff: async (_caller, value) => {
        const request = parse.parseFileDiffPayload(value)
        return readReviewFileDiff(await resolve(parse.requireSessionId(requireObject(value, 'payload'))), request)
      },
      imagePreview: answer(async (sessionId, payload) => {
        const file = parse.parsePreviewPayload(payload, 'image')
        return readImagePreview((await resolve(sessionId)).repository, file, images)
      }),
      markdownPreview: answer(async (sessionId, payload) => {
        const file = parse.parsePreviewPayload(payload, 'markdown')
        const { repository, scope } = await resolve(sessionId)
        if (repository) return readMarkdownPreview(repository, file)
        return throwIpcError('PRECONDITION_FAILED', scope.disabledMessage ?? 'git review is unavailable')
      }),
      openFile: answer((sessionId, payload) => openFile(sessionId, parse.requireSafeGitPath(payload.path, 'path'))),
      selectWorkspace: (caller, value) =>
        selectWorkspace(caller, requireString(requireObject(value, 'payload').currentPath, 'currentPath')),
      discardLoss: answer((sessionId, payload) =>
        writes.discardLoss(sessionId, parse.parseSeen(payload), parse.parseTargets(payload)),
      ),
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
    const { repository } = await resolve(sessionId)
    if (!repository) {
      return throwIpcError('PRECONDITION_FAILED', 'No git repository is available for this session')
    }
    const file = await resolveRepoContainedRealPath(repository.root, name).catch((error) => {
      if (error instanceof RepoContainedPathError) throwIpcError('PRECONDITION_FAILED', error.message)
      throw error
    })
    if (!(await fs.stat(file)).isFile()) throwIpcError('PRECONDITION_FAILED', 'Path is not a file')
    const problem = await opener.openPath(file.toString())
    if (problem) throwIpcError('INTERNAL', problem)
  }

  /** Lets the user choose the folder that is reviewed. */
  async function selectWorkspace(caller: Caller, currentPath: string): Promise<string | null> {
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
    if (!window.isAlive() || choice === 2) return null
    if (choice === 0) return currentPath
    const chosen = await dialogs.openDirectory({ title, defaultPath: path.dirname(currentPath), parent: window })
    return window.isAlive() ? chosen : null
  }

  return {
    dispose() {
      stop()
      images.clear()
    },
  }
}

/** Every request is a record that names its session. */
function answer<T>(work: (sessionId: string, payload: JsonRecord) => Promise<T>) {
  return (_caller: Caller, value: unknown): Promise<T> => {
    const payload = requireObject(value, 'payload')
    return work(parse.requireSessionId(payload), payload)
  }
}
