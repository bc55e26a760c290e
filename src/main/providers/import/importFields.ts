import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { MAX_ADDRESS_LENGTH } from '../limits'
import { MAX_HEADER_NAME_LENGTH, MAX_HEADERS, MAX_TEXT_LENGTH } from './limits'

export const invalid = (detail: string): never => throwIpcError('INVALID_PARAMS', detail)

/** `isBare`: something is appended to it, so that a query or a fragment would swallow that. */
export function checkAddress(value: unknown, field: string, { isBare = false } = {}): void {
  const text = typeof value === 'string' && value.length <= MAX_ADDRESS_LENGTH ? value : ''
  if (!URL.canParse(text)) invalid(`${field} must be a valid URL`)
  if (!parseProviderUrl(text)) invalid(`${field} must be an http(s) URL without embedded credentials`)
  if (isBare && /[?#]/.test(text)) invalid(`${field} must be a valid URL`)
}

export function checkHeaders(value: unknown, field: string): void {
  const entries = isRecord(value) ? Object.entries(value) : []
  if (!entries.length || entries.length > MAX_HEADERS) invalid(`${field} has too many entries`)
  const isBounded = (text: unknown, maxLength: number) =>
    typeof text === 'string' && text.length <= maxLength && !/[\r\n]/.test(text)
  const areSound = entries.every(
    ([name, text]) => name.trim() && isBounded(name, MAX_HEADER_NAME_LENGTH) && isBounded(text, MAX_TEXT_LENGTH),
  )
  if (!areSound) invalid(`${field} must contain bounded string keys and values`)
}

/** Never says what it holds. */
export function readKey(value: unknown, field: string): string {
  const key = typeof value === 'string' ? value.trim() : ''
  return key && key.length <= MAX_TEXT_LENGTH && !/\s/.test(key) ? key : invalid(`${field} must be an API key`)
}
