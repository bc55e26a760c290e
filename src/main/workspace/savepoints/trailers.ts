// What a savepoint says about itself, in the last paragraph of its commit's message. Stored commits are read back by
// these names, so they stay as they are.

export const SNAPSHOT_KINDS = ['turn-start', 'turn-end', 'rollback', 'rollback-undo'] as const
export type SnapshotKind = (typeof SNAPSHOT_KINDS)[number]

export interface SavepointTrailers {
  readonly sessionId: string
  readonly kind: SnapshotKind
  /** The client id of the user's message. */
  readonly anchor?: string
  readonly rollbackId?: string
  readonly rollbackTarget?: string
  /** Commits that a rewind reverted. */
  readonly reverts?: readonly string[]
  /** Keeps the state before a rewind. */
  readonly protectRef?: string
  readonly branch?: string
  readonly baseHead?: string
  /** The savepoint at the start of the turn. */
  readonly baselineCommit?: string
  readonly preRollbackCommit?: string
}

export interface ParsedSnapshot extends SavepointTrailers {
  readonly label: string
  readonly source: 'marnu' | 'legacy-tovra'
}

const FIELDS = [
  'sessionId',
  'kind',
  'anchor',
  'rollbackId',
  'rollbackTarget',
  'reverts',
  'protectRef',
  'branch',
  'baseHead',
  'baselineCommit',
  'preRollbackCommit',
] as const satisfies readonly (keyof SavepointTrailers)[]

const MARNU = 'Marnu'
const LEGACY = 'Tovra'

export function buildTrailerBlock(prefix: string, trailers: SavepointTrailers): string {
  return FIELDS.flatMap((field) => {
    const given = trailers[field]
    const value = typeof given === 'object' ? given.join(',') : (given ?? '')
    // A line break would begin another trailer.
    return value ? [`${prefix}-${field}: ${value.replace(/\s+/g, ' ')}`] : []
  }).join('\n')
}

export function buildMarnuCommitMessage(label: string, trailers: SavepointTrailers): string {
  return `${label}\n\n${buildTrailerBlock(MARNU, trailers)}\n`
}

export function parseSnapshotCommit(message: string): ParsedSnapshot | undefined {
  const lines = message.trimEnd().split('\n')
  const isTrailer = (line: string) => /^[A-Za-z0-9-]+\s*:/.test(line) || /^[ \t]+\S/.test(line)
  const before = lines.findLastIndex((line) => !isTrailer(line)) + 1
  const unfolded = lines
    .slice(before)
    .join('\n')
    .replace(/\n[ \t]+/g, ' ')
  const label = lines.slice(0, lines.findLastIndex((line, at) => at < before && line !== '') + 1).join('\n')
  return (
    readTrailers(unfolded, MARNU, { label, source: 'marnu' }) ??
    readTrailers(unfolded, LEGACY, { label, source: 'legacy-tovra' })
  )
}

function readTrailers(
  text: string,
  prefix: string,
  about: Pick<ParsedSnapshot, 'label' | 'source'>,
): ParsedSnapshot | undefined {
  const found = new Map<string, string>()
  for (const [, key = '', value = ''] of text.matchAll(new RegExp(`^${prefix}-(\\w+)\\s*:(.*)$`, 'gim'))) {
    found.set(key, value.trim())
  }
  const sessionId = found.get('sessionId')
  const kind = SNAPSHOT_KINDS.find((one) => one === found.get('kind'))
  if (!sessionId || !kind) return undefined
  const reverts = found
    .get('reverts')
    ?.split(',')
    .flatMap((commit) => commit.trim() || [])
  const others = FIELDS.flatMap((field) => (found.get(field) ? [[field, found.get(field)]] : []))
  return { ...Object.fromEntries(others), ...about, sessionId, kind, ...(reverts?.length && { reverts }) }
}
