import { readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { ARCHIVE_AGES, SLIMMING_FAILURES, type SlimmingFailure } from '@marnu/maker-shared/channels'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { slimmingStatePath } from '../databaseFiles'

/** Safe in file names. */
const REQUEST_ID_PATTERN = /^[\w-]{8,64}$/

const count = z.number().int().nonnegative()
const common = {
  id: z.string().regex(REQUEST_ID_PATTERN),
  ownerId: z.string().min(1),
  archiveAgeMonths: z.literal(ARCHIVE_AGES),
}
const counts = {
  activeTaskCount: count.optional(),
  deletedTaskCount: count,
  archivedTaskCount: count,
  messageCount: count,
}

const request = z.object({
  ...common,
  ...counts,
  databasePath: z.string(),
  userDataDir: z.string(),
  /** What the user was shown. Who of them was used since stays. */
  taskIds: z.array(z.string()),
  /** When a task must have been used last. */
  usedBefore: z.number(),
  beforeBytes: z.number(),
  reclaimableBytes: z.number(),
  backupEnabled: z.boolean(),
  backupDirectory: z.string().optional(),
})
export type DbSlimmingRequest = z.infer<typeof request>

const result = z.discriminatedUnion('status', [
  z.object({
    ...common,
    status: z.literal('failed'),
    finishedAt: z.number(),
    reason: z.enum(SLIMMING_FAILURES),
    originalDatabaseRestored: z.boolean(),
  }),
  z.object({
    ...common,
    ...counts,
    status: z.literal('completed'),
    finishedAt: z.number(),
    beforeBytes: z.number(),
    afterBytes: z.number(),
    reclaimedBytes: z.number(),
    backupCreated: z.boolean(),
    backupLocation: z.enum(['database-directory', 'custom-directory']).optional(),
    backupPath: z.string().refine(path.isAbsolute).optional(),
  }),
])
export type DbSlimmingResultRecord = z.infer<typeof result>

export function failedResult(
  { id, ownerId, archiveAgeMonths }: DbSlimmingRequest,
  reason: SlimmingFailure,
  originalDatabaseRestored: boolean,
): DbSlimmingResultRecord {
  return { status: 'failed', id, ownerId, archiveAgeMonths, finishedAt: Date.now(), reason, originalDatabaseRestored }
}

const state = z.object({
  version: z.literal(1),
  /**
   * "working" touches copies only. "replacing" is written before the new database takes its place: whether it has, is
   * told by the work copy. "done" has a result, and waits for who let go of the tasks and for the user to hear of it.
   */
  phase: z.enum(['scheduled', 'working', 'replacing', 'done']),
  request,
  /** The process that works on it. */
  worker: z.object({ pid: z.number(), startIdentity: z.string().nullable() }).optional(),
  result: result.optional(),
})
export type SlimmingState = z.infer<typeof state>

/** Null when nothing is to be done, or when nobody can tell what. */
export function readSlimmingState(databasePath: string): SlimmingState | null {
  try {
    return state.safeParse(parseJson(readFileSync(slimmingStatePath(databasePath), 'utf8'))).data ?? null
  } catch {
    return null
  }
}

/** Once it resolves, a power failure can't take it back. */
export async function writeSlimmingState(next: Omit<SlimmingState, 'version'>): Promise<void> {
  const file = slimmingStatePath(next.request.databasePath)
  await replaceFileDurably(file, JSON.stringify({ version: 1, ...next }))
  await syncFolder(path.dirname(file))
}
