/*
 * Translates both ways between the app and Claude Code, without any state: effort and user
 * messages on the way in, failed turns and retries on the way out. Another check tells whether a
 * conversation that should be resumed is gone.
 */
import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { AgentUserMessage } from '../../engine/types'
import { readUserInput } from '../shared/attachments'
import { CLAUDE_INLINE_IMAGE_MAX_ENCODED_BYTES } from './limits'
import type { ClaudeEffort, ClaudeInputBlock, ClaudeMessage, ClaudeUserMessage } from './protocol'

const SDK_EFFORTS: Readonly<Record<string, ClaudeEffort>> = {
  minimal: 'low',
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'max',
  ultra: 'max',
}

/**
 * Null, an empty name and one that the table lacks give undefined, so no effort is named.
 */
export const toSdkEffort = (effort: string | null) => (effort ? SDK_EFFORTS[effort] : undefined)

/** Claude Code reads what is named so. */
const nameFile = (path: string) => (/\s/.test(path) ? `@"${path}"` : `@${path}`)

export async function toClaudeMessage(inputId: string, { content }: AgentUserMessage): Promise<ClaudeUserMessage> {
  // A path with white space gets quotes, `/a b.txt` becoming `@"/a b.txt"`, or the name would end
  // at the blank.
  const options = { nameFile, maxEncodedImageBytes: CLAUDE_INLINE_IMAGE_MAX_ENCODED_BYTES }
  const { text, images } = await readUserInput(content, options)
  const blocks: ClaudeInputBlock[] = images.map(({ mediaType, data }) => ({
    type: 'image',
    source: { type: 'base64', media_type: mediaType, data },
  }))
  if (text) blocks.push({ type: 'text', text })
  // Images come before the text, and an empty text adds no block. Without images the content is
  // the plain string.
  const message = { role: 'user', content: images.length ? blocks : text } as const
  return { type: 'user', uuid: inputId as ClaudeUserMessage['uuid'], parent_tool_use_id: null, message }
}

/**
 * An empty `result` or an empty list of errors falls through to the next choice, so the message is
 * never blank before redaction. The reset time is passed on only for a rate limit.
 */
export function turnError(
  message: ClaudeMessage,
  sdkError: string | undefined,
  limitResetAtMs?: number,
): AgentErrorData {
  const { result, errors, api_error_status: status } = message
  return {
    // Providers repeat the key that they refuse.
    message: redactSensitiveText(result || errors?.join('\n') || 'Claude Code failed.'),
    ...(sdkError && { sdkError }),
    ...(status && { errorStatus: status }),
    ...(sdkError === 'rate_limit' && limitResetAtMs && { resetAtMs: limitResetAtMs }),
  }
}

export function retryNotice(message: ClaudeMessage): AgentErrorData {
  // Without a maximum, the attempt stands for it: attempt 3 shows as (3/3).
  const { error = 'unknown', error_status: status, attempt = 1, max_retries: attempts = attempt } = message
  // 2400 ms shows as 2 s; 300 ms or no delay as 1 s, never 0.
  const seconds = Math.max(1, Math.round((message.retry_delay_ms ?? 0) / 1000))
  return {
    message: `The model request failed (${status ?? error}). Trying again in ${seconds} s (${attempt}/${attempts}).`,
    isTerminal: false,
    willRetry: true,
    sdkError: error,
    ...(status && { errorStatus: status }),
  }
}

/**
 * Either sign is enough. The text is compared by its beginning, so whatever follows doesn't
 * matter.
 */
export const isResumeTargetMissing = ({ startup_failure_reason: reason, errors = [] }: ClaudeMessage) =>
  reason === 'resume_target_not_found' ||
  errors.some((text) => text.startsWith('No conversation found with session ID'))
