import { createHash } from 'node:crypto'

/** The longest name of a tool that all services take. */
export const MAX_TOOL_NAME_LENGTH = 64

export const shortHash = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 8)

/** An id of letters and digits, always the same for the same text. */
export const shortId = (text: string, length: number): string =>
  createHash('sha256')
    .update(text)
    .digest('base64')
    .replace(/[^a-zA-Z0-9]/g, '')
    .slice(0, length)

/** Long names keep their beginning and stay distinct. */
export function shortToolName(name: string): string {
  if (name.length <= MAX_TOOL_NAME_LENGTH) return name
  return `${name.slice(0, MAX_TOOL_NAME_LENGTH - 10)}__${shortHash(name)}`
}
