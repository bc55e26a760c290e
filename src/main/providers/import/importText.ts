import { findJsonRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { invalid } from './importFields'
import { MAX_JSON_LENGTH } from './limits'
import { readVariables } from './variables'

const LINK = /\bmarnu:\/\/import\/provider\/?\?data=([^\s&#"'<>)]*)/i

/**
 * The configuration in what the user has pasted: a link, JSON, or the variables that providers tell their users to set for
 * an agent. Text around it doesn't matter.
 */
export function readImportText(text: string): JsonRecord {
  if (text.length > 2 * MAX_JSON_LENGTH) return invalid('the text exceeds the size limit')
  const data = LINK.exec(text)?.[1]
  const value = data === undefined ? findJsonRecord(text) : parseJsonRecord(decodeLinkData(data))
  const found = value && 'kind' in value ? value : readVariables(value ?? text)
  return found ?? invalid('the text holds no provider configuration')
}

export function decodeLinkData(data: string): string {
  if (!/^[\w-]*$/.test(data)) return invalid('data is not valid base64url')
  const bytes = Buffer.from(data, 'base64url')
  if (bytes.toString('base64url') !== data) return invalid('data is not canonical base64url')
  const text = decodeUtf8(bytes)
  return text && text.length <= MAX_JSON_LENGTH ? text : invalid('decoded data exceeds the size limit')
}

function decodeUtf8(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return invalid('data is not valid UTF-8')
  }
}
