import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

/** A copy for listeners outside the engine, without secrets in any of its texts. */
export function redactedCopy(event: SessionEvent): SessionEvent {
  return redacted(event) as SessionEvent
}

function redacted(value: unknown): unknown {
  if (typeof value === 'string') return redactSensitiveText(value)
  if (Array.isArray(value)) return value.map(redacted)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, redacted(entry)]))
}
