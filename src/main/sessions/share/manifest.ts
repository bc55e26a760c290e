/*
 * Defines and checks the two kinds of JSON in a session file: the manifest for the whole and a
 * short record for each session. Both parsers go through `check`, which either returns the data as
 * its shape describes it or refuses the file. Only the manifest carries a version, and it is
 * compared before the shape.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { MAX_ID_CHARS, MAX_PATH_CHARS, MAX_SESSIONS, MAX_TITLE_CHARS } from './limits'

export const MANIFEST_VERSION = 1

const count = z.number().int().min(0)
/**
 * Cuts text that is too long, whereas ids and paths over their limit are refused, because a
 * shortened one would point to something else.
 */
const text = (length: number) => z.string().transform((value) => value.slice(0, length))

const manifestShape = z.object({
  version: z.number().int(),
  /** One for each file that was saved. */
  shareId: z.string().min(1).max(MAX_ID_CHARS),
  title: text(MAX_TITLE_CHARS),
  agentKind: z.enum(AGENT_KINDS),
  workspaceKind: z.enum(['project', 'dialogue']),
  originalWorkingDir: z.string().max(MAX_PATH_CHARS),
  exportedAt: count,
  appVersion: text(64),
  exportFidelity: z.enum(['full', 'messages']),
  counts: z.object({ messages: count, media: count }),
  /** In the order of their sessions, which follow that of their lead. */
  orca: z
    .object({
      workers: z
        .array(z.object({ label: text(32), role: text(MAX_TITLE_CHARS), focused: z.boolean() }))
        .max(MAX_SESSIONS - 1),
    })
    .optional(),
})

export type ShareManifest = z.infer<typeof manifestShape>

const sessionShape = z.object({
  title: text(MAX_TITLE_CHARS),
  agentKind: z.enum(AGENT_KINDS),
  /** The agent's own id of the conversation. */
  sdkSessionId: z.string().max(MAX_ID_CHARS).nullable(),
  createdAt: count,
})

/** What of a stored session counts for whoever opens it. */
export type SharedSession = z.infer<typeof sessionShape>

export function parseManifest(json: string): ShareManifest {
  const value = parseJson(json)
  if (value === undefined) throwIpcError('SHARE_FILE_INVALID', 'manifest.json is not valid JSON')
  // Must precede the shape check: a manifest of version 2 may look different, and should be
  // reported as too new rather than as damaged.
  if (isRecord(value) && typeof value.version === 'number' && value.version > MANIFEST_VERSION) {
    throwIpcError('SHARE_VERSION_UNSUPPORTED', `unknown version of the manifest: ${value.version}`)
  }
  return check(manifestShape, value, 'manifest.json')
}

export const parseSharedSession = (json: string, name: string): SharedSession =>
  check(sessionShape, parseJson(json), name)

function check<Shape extends z.ZodType>(shape: Shape, value: unknown, name: string): z.infer<Shape> {
  const read = shape.safeParse(value)
  // Only the first issue is named, for example 'manifest.json: counts.media is damaged' when that
  // number is negative.
  const [issue] = read.error?.issues ?? []
  return read.success ? read.data : throwIpcError('SHARE_FILE_INVALID', `${name}: ${issue?.path.join('.')} is damaged`)
}
