import { extractIpcError } from '../../ipcError'
import { describeFailure, translate } from '../../texts'

const KNOWN = [
  ['CONFLICT', 'arrangement.tags.failures.conflict'],
  ['ALREADY_EXISTS', 'arrangement.tags.failures.alreadyExists'],
] as const

/** What to do after a change of the tags was refused. */
export function describeTagFailure(failure: unknown): string {
  const code = extractIpcError(failure)?.code
  const known = KNOWN.find(([one]) => one === code)
  return known ? translate(known[1]) : describeFailure(failure)
}
