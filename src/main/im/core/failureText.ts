import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { adviceFor } from '@marnu/maker-shared/turnFailures'
import type { InputEnd } from '../../engine'
import type { HostText } from '../../foundation/types'

const MAX_CHARS = 300
const LOOPS = ['consecutive', 'pingpong', 'rotation'] as const

interface FailureFacts extends Pick<InputEnd, 'message' | 'reason'> {
  readonly toolLoop?: AgentErrorData['toolLoop'] | undefined
  readonly folder?: string
  /** Whose model has answered. */
  readonly provider?: string | undefined
  /** There the app has no commands. */
  readonly isRelay?: boolean
}

/** Why a turn ended, for a chat: what the desk says of it. What a service says itself can hold keys and addresses. */
export function failureText(t: HostText, facts: FailureFacts): string {
  const { message = '', reason, toolLoop, folder = '', provider, isRelay } = facts
  if (reason === 'tool_use_loop_detected') {
    const kind = LOOPS.find((known) => known === toolLoop?.kind) ?? 'unknown'
    return `⚠️ ${t(`im.failure.loop.${kind}`, { count: toolLoop?.count ?? 0 })}`
  }
  const { textKey, hasDetails } = adviceFor({ message, codes: reason ? [reason] : [] })
  const said = hasDetails && redactSensitiveText(message).replace(/\s+/g, ' ').trim().slice(0, MAX_CHARS)
  const named = provider && limitOf(textKey)
  const told = named ? t(`im.${isRelay ? 'relay' : 'failure'}.${named}`, { provider }) : t(textKey, { folder })
  return [`⚠️ ${told}`, said].filter(Boolean).join('\n\n')
}

/** In a chat nobody sees whose limit that is. */
const limitOf = (textKey: string) =>
  textKey === 'chat.error.usageLimit' ? 'usageLimit' : textKey === 'chat.error.noCredit' ? 'noCredit' : undefined

/** What is tried again by itself. The agent's own words name the provider's answer. */
export function retryText(t: HostText, { message, errorStatus, sdkError, reason }: AgentErrorData): string {
  const [attempt] = /\d{1,4}\/\d{1,4}/.exec(message) ?? []
  const codes = [reason, sdkError, errorStatus && String(errorStatus)].filter((code) => typeof code === 'string')
  const { textKey } = adviceFor({ message, codes })
  const cause =
    textKey === 'chat.error.usageLimit' ? 'limited' : textKey === 'chat.error.overloaded' ? 'busy' : 'failed'
  return t(`im.retry.${cause}`) + (attempt ? ` (${attempt})` : '')
}
