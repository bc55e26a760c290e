import { errorText } from '../../foundation/errorCode'

/** Why a short job that was sent to Anthropic directly has failed. */
export interface OneShotError {
  readonly kind: 'auth' | 'timeout' | 'network' | 'malformed'
  readonly message: string
}

export function mapAnthropicError(error: unknown): OneShotError {
  const message = errorText(error)
  const status = (error as { status?: unknown } | null)?.status
  if (typeof status === 'number') {
    const kind = [401, 403].includes(status) ? 'auth' : [408, 504].includes(status) ? 'timeout' : 'network'
    return { kind, message: `Anthropic ${status}: ${message}` }
  }
  return { kind: /fetch|ECONNREFUSED|ENOTFOUND|ETIMEDOUT|network/.test(message) ? 'network' : 'malformed', message }
}

const STATUS_403 = /(?:API Error\s*:|HTTP(?:\s+status)?\s*[:=]?|status(?:_code)?["'\s]*[:=])["'\s]*403(?![\w])/i

/** Whether an upstream has refused the model itself, and not the login. */
export function isModelAccessDenied(text: string, status?: number): boolean {
  if (deniedInBody(text)) return true
  return (status === 403 || STATUS_403.test(text)) && /user not allowed to access model/i.test(text)
}

function deniedInBody(text: string): boolean {
  const start = text.indexOf('{')
  if (start < 0) return false
  try {
    const { error } = JSON.parse(text.slice(start)) as { error?: { type?: unknown; code?: unknown } }
    return [error?.type, error?.code].includes('user_model_access_denied')
  } catch {
    return false // No JSON: the words decide.
  }
}
