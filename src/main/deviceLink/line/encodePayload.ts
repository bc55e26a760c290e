/*
 * Writes a payload as UTF-8 JSON bytes; a cycle or BigInt becomes BAD_REQUEST.
 */
import { DeviceLinkError } from './deviceLinkError'

export function encodePayload(payload: object): Uint8Array {
  try {
    return Buffer.from(JSON.stringify(payload))
  } catch {
    throw new DeviceLinkError('BAD_REQUEST', 'this can not be written as JSON')
  }
}
