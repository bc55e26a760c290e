/*
 * Turns a request of Codex into the actions to be judged, at least one for each request.
 */
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import type { ReviewedAction } from '../types'
import { describeTool } from './actionFields'

/** What Codex asks for. A change of files can concern several of them. */
export function normalizeCodexRequest(
  toolName: string,
  input: JsonRecord,
  command: string | undefined,
): readonly ReviewedAction[] {
  const host = textOf(input.host)
  // A command that names a host asks for the connection, so this has to be checked before the
  // plain command.
  if (toolName === 'command_execution' && host) return [{ kind: 'network', operation: 'connect', target: host }]
  if (toolName === 'command_execution') return [{ kind: 'exec', command: command ?? '' }]
  if (toolName === 'file_change') {
    const changes = Array.isArray(input.changes) ? input.changes.filter(isRecord) : []
    // A moved file touches two places: a path a with a move_path b gives two writes.
    const paths = changes.flatMap(({ path, kind }) => [path, isRecord(kind) ? kind.move_path : undefined])
    const writes = paths.flatMap((path) => (textOf(path) ? [{ kind: 'file-write' as const, path: String(path) }] : []))
    // Without a readable path the change still counts as a write, to an empty path, rather than
    // vanishing.
    return writes.length ? writes : [{ kind: 'file-write', path: '' }]
  }
  return [{ kind: 'other', description: describeTool(toolName, input), requireConsent: true }]
}
