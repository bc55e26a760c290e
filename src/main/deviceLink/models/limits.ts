import { RUN_TIMING } from '../agents/line/limits'
import type { RunTiming } from '../agents/line/types'

/** Requests of others that are answered here at the same time. */
export const MAX_SERVED = 64
/** As it travels, packed. Conversations with many pictures are long. */
export const MAX_BODY_CHARS = 40 * 1024 * 1024
export const MAX_BODY_BYTES = 64 * 1024 * 1024
/** A computer that doesn't answer by then is passed over. */
export const OPEN_LIMIT_MS = 8000

/** An agent waits for the answer, and asks once more when it breaks off. */
export const MODEL_TIMING: RunTiming = { ...RUN_TIMING, lostMs: 30_000, unreadMs: 45_000, rememberMs: 60_000 }
