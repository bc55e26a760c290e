/*
 * Turns the untyped payloads of the pages into typed review requests, or throws. Paths, commit
 * hashes and base refs must pass the checks of `repositoryNames`, while the other fields are
 * checked for type, range or a fixed set of words. Some optional fields fall back to null or false
 * instead of being refused, and each parser decides which. Nothing is kept between calls, and the
 * results are new objects that hold only the known fields, so extra ones are dropped.
 */
import type {
  CommitRequest,
  FileDiffRequest,
  HunkStageRequest,
  PreviewedDiff,
  PushConfirmation,
  ReviewFileTarget,
  ReviewSnapshot,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { requireEnum, requireInteger, requireObject, requireString } from '../../foundation/arguments'
import type { PreviewedFile } from './previewSides'
import type { DiffOptions } from './repositoryChanges'
import { isSafeBranchBaseRef, isSafeGitObjectOid, isSafeGitPath } from './repositoryNames'

// What the pages send. Nothing of it reaches git before it has passed here.

const SOURCES = ['staged', 'unstaged', 'commit', 'branch'] as const
const STATUSES = ['added', 'modified', 'deleted', 'renamed', 'copied', 'untracked'] as const
const ACTIONS = ['stage', 'unstage', 'discard'] as const
/**
 * The limit itself still passes: 100,000 targets are taken, 100,001 are refused.
 */
const MAX_TARGETS = 100_000
const MAX_MESSAGE_LENGTH = 1_000_000

export function requireSessionId(payload: JsonRecord): string {
  return requireString(payload.sessionId, 'sessionId', { maxLength: 200 })
}

export function readDiffOptions(payload: JsonRecord): DiffOptions {
  // Only a real `true` counts. The text "true" or the number 1 leaves whitespace changes visible.
  return { ignoreWhitespace: payload.ignoreWhitespace === true }
}

export function requireSafeGitPath(value: unknown, name: string): string {
  const path = requireString(value, name)
  // `throwIpcError` never returns, so the expression is a string for the compiler as well.
  return isSafeGitPath(path) ? path : throwIpcError('INVALID_PARAMS', `${name} must be a path within the repository`)
}

function readOptionalSafeGitPath(value: unknown, name: string): string | null {
  // Missing, null and empty all mean that there is no old path. Any other value has to pass the
  // full check and is not quietly ignored.
  return value === undefined || value === null || value === '' ? null : requireSafeGitPath(value, name)
}

export function requireCommitOid(value: unknown, name: string): string {
  // The value is not trimmed or changed, so what passed the check is exactly what is handed on.
  if (typeof value === 'string' && isSafeGitObjectOid(value)) return value
  return throwIpcError('INVALID_PARAMS', `${name} must be a commit hash`)
}

/** Blanks are none. */
export function readBranchBaseRef(value: unknown): string | null {
  // A value that is no string counts as none and is not refused. " main " becomes "main", and "
  // " becomes null.
  const ref = typeof value === 'string' ? value.trim() : ''
  if (ref && !isSafeBranchBaseRef(ref)) throwIpcError('INVALID_PARAMS', 'branchBaseRef is invalid')
  return ref || null
}

export function parseFileDiffPayload(value: unknown): FileDiffRequest {
  const payload = requireObject(value, 'payload')
  const source =
    SOURCES.find((one) => one === payload.source) ??
    throwIpcError('INVALID_PARAMS', 'source must be staged, unstaged, commit, or branch')
  // Gives a missing hash a message of its own. One that is there but malformed is refused below by
  // `requireCommitOid`.
  if (source === 'commit' && !payload.commitOid) {
    throwIpcError('INVALID_PARAMS', 'commitOid is required for commit file diff')
  }
  // Hash and base ref are kept only for the source that uses them. With source "staged", a
  // `commitOid` is dropped without a check, however malformed.
  return {
    source,
    commitOid: source === 'commit' ? requireCommitOid(payload.commitOid, 'commitOid') : null,
    branchBaseRef: source === 'branch' ? readBranchBaseRef(payload.branchBaseRef) : null,
    path: requireSafeGitPath(payload.path, 'path'),
    oldPath: readOptionalSafeGitPath(payload.oldPath, 'oldPath'),
    ...readDiffOptions(payload),
  }
}

/** `what` names the preview in the texts of its refusals. */
export function parsePreviewPayload(payload: JsonRecord, what: 'image' | 'markdown'): PreviewedFile {
  const diff = parsePreviewedDiff(requireObject(payload.diff, 'diff'))
  const { source } = diff
  // Unlike in `parseFileDiffPayload`, a hash that is given is checked and kept for every source,
  // so a malformed one is refused even with "staged".
  const commitOid = payload.commitOid ? requireCommitOid(payload.commitOid, 'commitOid') : null
  // Trimmed before the test below, so that a blank ref counts as missing for a branch.
  // `readBranchBaseRef` then checks its form.
  const branchBaseRef = typeof payload.branchBaseRef === 'string' ? payload.branchBaseRef.trim() : ''
  if (source === 'commit' && !commitOid) throwIpcError('INVALID_PARAMS', `commitOid is required for ${what} preview`)
  if (source === 'branch' && !branchBaseRef) {
    throwIpcError('INVALID_PARAMS', `branchBaseRef is required for ${what} preview`)
  }
  return { diff, commitOid, branchBaseRef: source === 'branch' ? readBranchBaseRef(branchBaseRef) : null }
}

function parsePreviewedDiff(diff: JsonRecord): PreviewedDiff {
  const index = isRecord(diff.index) ? diff.index : {}
  // A blob hash that is missing or malformed becomes null, and the preview request still goes
  // through. A missing `index` likewise gives two nulls.
  const oid = (value: unknown) => (typeof value === 'string' && isSafeGitObjectOid(value) ? value : null)
  return {
    source:
      SOURCES.find((one) => one === diff.source) ??
      throwIpcError('INVALID_PARAMS', 'diff.source must be staged, unstaged, commit, or branch'),
    id: typeof diff.id === 'string' && diff.id ? diff.id : throwIpcError('INVALID_PARAMS', 'diff.id is required'),
    path: requireSafeGitPath(diff.path, 'diff.path'),
    oldPath: readOptionalSafeGitPath(diff.oldPath, 'diff.oldPath'),
    status: requireEnum(diff.status, STATUSES, 'diff.status'),
    index: { oldOid: oid(index.oldOid), newOid: oid(index.newOid) },
  }
}

export function parseSeen(payload: JsonRecord): ReviewSnapshot {
  // The page sends back the snapshot it was shown, and a write compares by it. Its `repoRoot` also
  // picks the queue in which `reviewWrites` works. Only `branch` and `headOid` may be null.
  const seen = requireObject(payload.seen, 'seen')
  const optional = (value: unknown, name: string) => (value === null ? null : requireString(value, name))
  return {
    repoRoot: requireString(seen.repoRoot, 'seen.repoRoot'),
    branch: optional(seen.branch, 'seen.branch'),
    headOid: optional(seen.headOid, 'seen.headOid'),
    staged: requireString(seen.staged, 'seen.staged'),
    changed: requireString(seen.changed, 'seen.changed'),
  }
}

export function parseAction(payload: JsonRecord) {
  return requireEnum(payload.action, ACTIONS, 'action')
}

export function parseTargets(payload: JsonRecord): readonly ReviewFileTarget[] {
  const { targets } = payload
  if (!Array.isArray(targets) || !targets.length) return throwIpcError('INVALID_PARAMS', 'targets are required')
  // Comes before the targets are parsed, so a list that is too long costs no work. One bad target
  // refuses the whole list.
  if (targets.length > MAX_TARGETS) return throwIpcError('INVALID_PARAMS', 'too many targets')
  return targets.map((target) => parseTarget(target, 'target'))
}

function parseTarget(value: unknown, name: string): ReviewFileTarget {
  // `name` goes into the messages, so the same check speaks of "target.path" for files and
  // "diff.path" for hunks. A `version` that is no string becomes null.
  const target = requireObject(value, name)
  return {
    path: requireSafeGitPath(target.path, `${name}.path`),
    oldPath: readOptionalSafeGitPath(target.oldPath, `${name}.oldPath`),
    version: typeof target.version === 'string' ? target.version : null,
  }
}

export function parseHunkPayload(payload: JsonRecord): Omit<HunkStageRequest, 'sessionId' | 'seen'> {
  const diff = parseTarget(payload.diff, 'diff')
  const { hunkIndex, lineIndices } = payload
  // Refuses -1, 1.5, NaN and the text "0". Zero is the first hunk and passes.
  if (typeof hunkIndex !== 'number' || !Number.isSafeInteger(hunkIndex) || hunkIndex < 0) {
    return throwIpcError('INVALID_PARAMS', 'hunkIndex must be a non-negative integer')
  }
  // Without an array the property is left out altogether, while an empty array stays an empty
  // array. The two therefore remain distinct for whoever reads the request.
  const lines = Array.isArray(lineIndices)
    ? { lineIndices: lineIndices.map((index) => requireInteger(index, 'lineIndices', { min: 0 })) }
    : {}
  // `sessionId` and `seen` are not part of this result; `requireSessionId` and `parseSeen` read
  // them from the same payload.
  return { action: parseAction(payload), diff, hunkIndex, ...lines, ...readDiffOptions(payload) }
}

export function parseCommitPayload(payload: JsonRecord): Required<Pick<CommitRequest, 'message' | 'includeUnstaged'>> {
  // An empty message is refused together with everything else that keeps from committing.
  const message = requireString(payload.message, 'message', { allowEmpty: true, maxLength: MAX_MESSAGE_LENGTH })
  return { message, includeUnstaged: payload.includeUnstaged === true }
}

export function parsePushConfirmation(payload: JsonRecord): PushConfirmation | undefined {
  // Only undefined and null mean that nothing was confirmed. Anything else, even `false`, must be
  // a complete confirmation with a ref and a full hash.
  if (payload.confirmForce === undefined || payload.confirmForce === null) return undefined
  const confirmation = requireObject(payload.confirmForce, 'confirmForce')
  return {
    remoteRef: requireString(confirmation.remoteRef, 'confirmForce.remoteRef'),
    expectedOid: requireCommitOid(
      requireString(confirmation.expectedOid, 'confirmForce.expectedOid'),
      'confirmForce.expectedOid',
    ),
  }
}
