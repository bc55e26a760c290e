import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { InputEnd } from '../../engine'
import type { HostText } from '../../foundation/types'

const MAX_CHARS = 600

/** Why a turn ended, for a chat. What a service says itself can hold keys and addresses. */
export function failureText(t: HostText, { message = '', reason }: Pick<InputEnd, 'message' | 'reason'>): string {
  if (reason === 'tool_use_loop_detected') return `⚠️ ${t('im.failure.loop')}`
  const said = redactSensitiveText(message).replace(/\s+/g, ' ').trim().slice(0, MAX_CHARS)
  return `⚠️ ${said || t('im.failure.unknown')}`
}
