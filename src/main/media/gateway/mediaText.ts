/**
 * Splits a data URL at its first comma into type, base64 flag and raw payload, and checks and
 * unwraps base64 text as a separate step.
 */
export interface DataUrl {
  readonly mimeType: string
  readonly base64: boolean
  readonly payload: string
}

/** Without decoding what it holds. */
export function parseDataUrl(text: string): DataUrl | null {
  const comma = text.indexOf(',')
  // "data:" takes indices 0 to 4, so the first comma can't come before 5; the scheme may be in
  // capitals.
  if (text.length < 6 || comma < 5 || text.slice(0, 5).toLowerCase() !== 'data:') return null
  const [type = '', ...parts] = text.slice(5, comma).split(';')
  const mimeType = type.trim().toLowerCase()
  if (!mimeType) return null
  const base64 = parts.some((part) => part.trim().toLowerCase() === 'base64')
  return { mimeType, base64, payload: text.slice(comma + 1) }
}

/** In one line; null for what is no base64. */
export function normalizeBase64Payload(payload: string): string | null {
  if (/[^A-Za-z\d+/=\r\n]/.test(payload)) return null
  return /[\r\n]/.test(payload) ? payload.replace(/[\r\n]/g, '') : payload
}
