/*
 * Gathers what a reviewer is told about a session: its task, the changes in its repository and in
 * others it has touched, and copies of files that were attached or named. The last turn's changes
 * stand in where git shows none. All reading happens in one pass, whose result then decides
 * without further reading what kind of review it is and which folders the reviewer may open.
 */
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import type { ReviewTargetKind } from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import type { QueuedFile } from '@marnu/maker-shared/inputQueue'
import type { SessionHostCreateOptions } from '../../../engine'
import type { OwnerWork } from '../../../foundation/ownerWork'
import type { PdfText } from '../../../foundation/pdf'
import type { RepositoryWorker } from '../../review/repositoryWorker'
import { resolveReviewScope } from '../../review/scope'
import { collectArtifacts } from '../artifacts'
import { attachedFiles, attachmentsOf, pathsNamedIn } from '../artifacts/artifactReferences'
import type { ReviewEvidence } from '../prompt'
import {
  changedSubmodules,
  hasChanges,
  readAdditionalRepositories,
  readRepositoryEvidence,
} from './evidenceRepositories'
import { readTaskContext } from './task'

export interface EvidenceRequest {
  readonly owner: OwnerWork
  /** The session that is reviewed. */
  readonly source: SessionHostCreateOptions
  readonly focus: string
  readonly files: readonly QueuedFile[]
  readonly userDataDir: string
  /** For copies that only this review needs. */
  readonly folder: string
  /** Asks the user whether the reviewer may read these. */
  readonly confirm: (paths: readonly string[]) => Promise<boolean>
  readonly worker: RepositoryWorker
  readonly readPdf: (data: Uint8Array, maxChars: number) => Promise<PdfText>
  /** What the session's last turn changed. */
  readonly readLastChanges: (sessionId: string) => Promise<readonly ReviewFileDiff[]>
}

/** What is reviewed, as it is now. */
export async function readEvidence(request: EvidenceRequest): Promise<ReviewEvidence> {
  const { owner, source, focus, files, userDataDir, folder, confirm, worker } = request
  const { id: sessionId, workingDir, extraDirs = [], writableDirs = [] } = source
  const task = await readTaskContext(owner.db, sessionId)
  const repository = await readRepositoryEvidence(sessionId, await resolveReviewScope(sessionId, () => owner), worker)
  const row = await owner.db.queryOne<{ createdAt: number }>(
    'SELECT created_at AS createdAt FROM sessions WHERE id = ?',
    [sessionId],
  )
  // Without a row the start is 0, so that no change is too old to count as the session's.
  const since = row?.createdAt ?? 0
  const submodules = repository ? changedSubmodules(repository) : []
  // Submodules are passed on as folders, since each is a repository that has to be read by itself.
  const folders = [workingDir, ...writableDirs, ...submodules]
  // The root that has been read already is skipped, or its changes would be reported twice.
  const place = { knownRoot: repository?.root ?? null, since }
  const otherRepositories = await readAdditionalRepositories(sessionId, folders, place, worker)
  const isInGit = (repository && hasChanges(repository)) || otherRepositories.length > 0
  const lastChanges = isInGit ? [] : await request.readLastChanges(sessionId)
  // A path typed in the focus that lies in one of these is neither copied nor asked about. With /w
  // as the working directory, /w/a.md is left out, while /tmp/b.md leads to a question.
  const known = [workingDir, ...extraDirs, ...writableDirs, ...(repository ? [repository.root] : [])]
  // The attachments come out of the stored messages, so the task has to be read before this.
  const artifacts = await collectArtifacts({
    attached: [...attachedFiles(files), ...attachmentsOf(task.contents, userDataDir)],
    outside: pathsNamedIn(focus).filter(({ path: file }) => !known.some((root) => isWithin(root, file))),
    confirm,
    readPdf: request.readPdf,
    folder,
  })
  // An empty list becomes null, because targetKindOf takes anything else for a change.
  const changeSet = lastChanges.length ? lastChanges : null
  return { workingDir, repository, otherRepositories, changeSet, artifacts, task }
}

export function targetKindOf({
  repository,
  otherRepositories,
  changeSet,
  artifacts,
}: ReviewEvidence): ReviewTargetKind {
  const hasArtifacts = artifacts.copies.length + artifacts.folders.length > 0
  const isChanged = (repository && hasChanges(repository)) || otherRepositories.length > 0 || changeSet !== null
  if (isChanged) return hasArtifacts ? 'mixed' : 'changes'
  return hasArtifacts ? 'artifacts' : 'task'
}

/** What the reviewer may read beside the working directory. */
export function readableFolders(
  { repository, otherRepositories, artifacts }: ReviewEvidence,
  { workingDir, extraDirs = [], writableDirs = [] }: SessionHostCreateOptions,
): readonly string[] {
  const roots = [...(repository ? [repository] : []), ...otherRepositories].map(({ root }) => root)
  // The copies all lie in one folder, so the first tells where. Without copies that folder may not
  // exist and isn't listed.
  const copies = artifacts.copies.slice(0, 1).map(({ path: copy }) => path.dirname(copy))
  // The set drops repeats, such as a writable folder that is also the root of a repository.
  const folders = new Set([...extraDirs, ...writableDirs, ...roots, ...artifacts.folders, ...copies])
  return [...folders].filter((folder) => folder !== workingDir)
}
