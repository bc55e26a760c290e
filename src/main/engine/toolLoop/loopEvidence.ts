/*
 * Renders finished tool calls as text for a reviewer, with credentials masked and long values cut.
 * Inputs are scrubbed recursively by key, by preceding command flag and by text pattern; outputs
 * by text pattern alone.
 */
import { isRecord } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

/** One finished call, as the reviewer of a loop gets to see it. */
export interface ToolLoopEvidence {
  readonly toolName: string
  readonly input: unknown
  readonly output: string
  readonly isError: boolean
  readonly startedAt: number
  readonly finishedAt: number
}

const MAX_CHARS = 600
const MAX_DEPTH = 8
const CREDENTIAL_FLAG = /^--?(?:p|pass(?:word|wd)?|token|secret|api-?key|auth|authorization|credentials?)$/i
const CREDENTIAL_KEY = /pass(?:word|wd|phrase)|secret|token|api[-_]?key|authorization|credential|private[-_]?key/i

/** A block for each call; times count from the start of the first. */
export function describeEvidence(entries: readonly ToolLoopEvidence[]): string {
  const begin = entries[0]?.startedAt ?? 0
  // Rounds to whole seconds, 1499 ms to 1s and 1500 ms to 2s; a negative span shows as 0s.
  const seconds = (ms: number) => `${Math.max(0, Math.round(ms / 1000))}s`
  return entries
    .map(({ toolName, input, output, isError, startedAt, finishedAt }, index) =>
      [
        `#${index + 1} t=+${seconds(startedAt - begin)} duration=${seconds(finishedAt - startedAt)} tool=${JSON.stringify(toolName)}${isError ? ' (error)' : ''}`,
        `input: ${JSON.stringify(quoteInput(input))}`,
        `output: ${JSON.stringify(bounded(redactSensitiveText(output)))}`,
      ].join('\n'),
    )
    .join('\n\n')
}

/** An input without the credentials in it. */
export function quoteInput(input: unknown): string {
  // Scrubbing precedes the cut, because a credential cut in half might no longer be recognized.
  const scrubbed = scrub(input, 0)
  return bounded(typeof scrubbed === 'string' ? scrubbed : (JSON.stringify(scrubbed) ?? ''))
}

function scrub(value: unknown, depth: number): unknown {
  // Tested before the depth, so deep strings are redacted rather than replaced.
  if (typeof value === 'string') return redactSensitiveText(value)
  if (depth > MAX_DEPTH) return '[nested]'
  if (Array.isArray(value)) {
    return value.map((item, index) =>
      CREDENTIAL_FLAG.test(String(value[index - 1])) ? '[REDACTED]' : scrub(item, depth + 1),
    )
  }
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => {
      // Null and undefined stay visible, showing that no value was set.
      const isSecret = CREDENTIAL_KEY.test(key) && item !== null && item !== undefined
      return [key, isSecret ? '[REDACTED]' : scrub(item, depth + 1)]
    }),
  )
}

/**
 * 650 characters become the first 600 and '…(+50 chars)'.
 */
const bounded = (text: string) =>
  text.length > MAX_CHARS ? `${text.slice(0, MAX_CHARS)}…(+${text.length - MAX_CHARS} chars)` : text
