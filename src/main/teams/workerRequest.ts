/*
 * Checks requests for a worker that come in as unknown values. `parseWorker` keeps only the known
 * fields; the form of a label is checked apart from that, by `normalizeOrcaWorkerLabel`, when the
 * label is reserved.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { MAX_LABEL_CHARS, type WorkerRequest } from '@marnu/maker-shared/teams'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'

export function normalizeOrcaWorkerLabel(value: unknown): string {
  const label = requireString(value, 'label').trim()
  if (label.length > MAX_LABEL_CHARS) throwIpcError('INVALID_PARAMS', 'label must be 1-32 chars')
  // `\w` without flags knows ASCII letters only, so `prüfer` is refused, and so is an empty label.
  if (!/^[\w-]+$/.test(label)) {
    throwIpcError('INVALID_PARAMS', 'label may only contain letters, numbers, hyphens and underscores')
  }
  // `Tester` and `tester` become one name, so the search for duplicates catches both.
  return label.toLowerCase()
}

export function parseWorker(value: unknown): WorkerRequest {
  const given = requireObject(value, 'worker')
  // Null and empty text leave the key out, so that later defaults apply: an empty role becomes
  // `developer`.
  const text = (
    name: 'sessionId' | 'label' | 'role' | 'task' | 'model' | 'providerId' | 'effort' | 'deviceId' | 'folder',
  ) =>
    given[name] == null || given[name] === ''
      ? {}
      : { [name]: requireString(given[name], name, { maxLength: 100_000 }) }
  return {
    ...text('sessionId'),
    ...text('label'),
    ...text('role'),
    ...text('task'),
    ...text('model'),
    ...text('providerId'),
    ...text('effort'),
    ...text('deviceId'),
    ...text('folder'),
    ...(given.agentKind !== undefined && { agentKind: requireEnum(given.agentKind, AGENT_KINDS, 'agentKind') }),
    ...(given.fastMode !== undefined && { fastMode: requireBoolean(given.fastMode, 'fastMode') }),
    ...(given.ownWorktree !== undefined && { ownWorktree: requireBoolean(given.ownWorktree, 'ownWorktree') }),
  }
}
