/*
 * Brings the driver's answers into one shape and judges them. readDriverResult turns a refusal or
 * error into a record with isError and, where told, code and message; computerResultOutcome reads
 * isError and code to pick the error code and the agent's next step. The other two exported
 * functions read the answer to a look at a window. Nothing is kept between calls.
 */
import { isRecord, type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { ToolResult } from '../framework'

/** How a call has ended, and what the agent does next. */
export interface ResultOutcome {
  readonly ok: boolean
  readonly errorCode?: string
  readonly outcome?: {
    readonly status: 'confirmed' | 'failed' | 'unknown'
    readonly next_step: 'done' | 'verify_state' | 'fresh_state'
  }
}

/** The driver's answer as one record. It says in several ways that it has refused something. */
export function readDriverResult({ structuredContent, content, isError }: ToolResult): JsonRecord {
  const told = recordOf(structuredContent)
  const refusal = recordOf(told.refusal)
  const hasFailed = isError === true || told.status === 'refused'
  if (!hasFailed) return told
  // The nested refusal is asked first, then the top level; for the message, the first text item
  // serves when neither has one.
  const code = textOf(refusal.code) ?? textOf(told.code)
  const words = content.find((item) => item.type === 'text')?.text
  const message = textOf(refusal.message) ?? textOf(told.detail) ?? textOf(words)
  return { ...told, isError: true, ...(code && { code }), ...(message && { message }) }
}

export function computerResultOutcome(tool: string, result: unknown): ResultOutcome {
  const isCheck = tool === 'verify_state'
  if (!isRecord(result)) {
    if (!isCheck) return { ok: true }
    const outcome = { status: 'unknown', next_step: 'fresh_state' } as const
    return { ok: false, errorCode: 'POSTCONDITION_NOT_SATISFIED', outcome }
  }
  const { ok, isError, effect, code, status, stable } = result
  // Failure is settled before a check's own status, so a verify_state with isError keeps the
  // driver's code instead of POSTCONDITION_NOT_SATISFIED.
  if (ok === false || isError === true || effect === 'refused') {
    const errorCode = textOf(code) ?? 'COMPUTER_DRIVER_ERROR'
    return { ok: false, errorCode, outcome: { status: 'failed', next_step: 'fresh_state' } }
  }
  if (isCheck) {
    // A missing stable counts as stable. 'satisfied' with stable false ends as unknown,
    // 'unsatisfied' as failed.
    if (status === 'satisfied' && stable !== false) {
      return { ok: true, outcome: { status: 'confirmed', next_step: 'done' } }
    }
    return {
      ok: false,
      errorCode: 'POSTCONDITION_NOT_SATISFIED',
      outcome: { status: status === 'unsatisfied' ? 'failed' : 'unknown', next_step: 'fresh_state' },
    }
  }
  if (typeof effect !== 'string') return { ok: true }
  return {
    ok: true,
    outcome: { status: effect === 'confirmed' ? 'confirmed' : 'unknown', next_step: 'verify_state' },
  }
}

function captureModeOf(args: JsonRecord): unknown {
  // The screenshot arguments outrank capture_mode: 'ax' together with include_screenshot true
  // counts as 'vision'.
  if (typeof args.screenshot_out_file === 'string' || args.include_screenshot === true) return 'vision'
  return args.include_screenshot === false ? 'ax' : args.capture_mode
}

/** An answer that shows nothing of the window, though the driver calls it one. */
export function isUnavailableWindowObservation(result: unknown, args: JsonRecord): boolean {
  if (!isRecord(result)) return false
  if (result.ok === false || result.isError === true) return true
  const hasNoPicture = result.screenshot_frame_valid === false || (result.screenshot_error ?? null) !== null
  const mode = captureModeOf(args)
  if (mode === 'vision' || mode === 'som') return hasNoPicture
  const hasElements = Array.isArray(result.elements) && result.elements.length > 0
  const isEmpty = result.degraded === true && !hasElements && !textOf(result.tree_markdown)
  // In 'ax' mode a missing picture doesn't matter, only missing elements and text. With no mode
  // given, either a picture or some content is enough, so both must be lacking.
  return isEmpty && (mode === 'ax' || hasNoPicture)
}

/** By which look at a window the driver knows what it has named there. */
export function readDriverSnapshotId({ snapshot_id, elements }: JsonRecord): string | null {
  const told = textOf(snapshot_id)
  if (told) return told
  for (const element of Array.isArray(elements) ? elements : []) {
    const token = recordOf(element).element_token
    // The token 's7:12' gives 's7'; one that starts with the colon has no name before it and is
    // passed over.
    if (typeof token === 'string' && token.indexOf(':') > 0) return token.slice(0, token.indexOf(':'))
  }
  return null
}
