import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { ToolResult } from './types'

// Two families of answers: in one the value stands under `data` and a failure has a `code`, in the other the fields
// stand beside `ok` and a failure has an `errorCode`.

function payload(fields: Readonly<Record<string, unknown>>, isError = false): ToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(fields) }], ...(isError && { isError }) }
}

export const dataPayload = (data: unknown): ToolResult => payload({ ok: true, data })

export const dataFailure = (
  code: string,
  message: string,
  fields: Readonly<Record<string, unknown>> = {},
): ToolResult => payload({ ok: false, code, message, ...fields }, true)

export const okPayload = (fields: Readonly<Record<string, unknown>> = {}): ToolResult =>
  payload({ ok: true, ...fields })

export const errorPayload = (
  errorCode: string,
  message: string,
  fields: Readonly<Record<string, unknown>> = {},
): ToolResult => payload({ ok: false, errorCode, message, ...fields }, true)

/** The code of a failure that has an `errorCode`; null for all else. */
export function extractToolResultErrorCode({ content }: Pick<ToolResult, 'content'>): string | null {
  const first = content?.find((item) => item.type === 'text')
  return textOf(parseJsonRecord(first?.text)?.errorCode) ?? null
}

export function logToolResultErrorCode(call: {
  readonly logger: Pick<Logger, 'info'>
  readonly server: string
  readonly tool: string
  readonly result: ToolResult
  readonly sessionId: string | undefined
}): void {
  const { logger, server, tool, result, sessionId } = call
  // Answers can be long, and only a failure has a code.
  if (!result.isError) return
  const errorCode = extractToolResultErrorCode(result)
  if (errorCode !== null) logger.info('a tool refused', { server, tool, errorCode, sessionId })
}

/** For what no tool expects: the agent hears what went wrong. */
export const unexpectedFailure = (error: unknown): ToolResult => errorPayload('INTERNAL', errorText(error))
