import { timeLimit } from '../../foundation/timeLimit'
import type { LogUploadTarget } from '../reportTargets'
import {
  ENVELOPE_RESERVE_BYTES,
  MAX_BATCH_BYTES,
  MAX_BATCH_RECORDS,
  POST_TIMEOUT_MS,
  RECORD_OVERHEAD_BYTES,
} from './limits'
import type { LogRecord } from './records'
import { toWireTags, type UploadMetadata } from './uploadMetadata'

type WireRecord = Readonly<Record<string, string>>

export type SendResult =
  | { readonly ok: true; readonly batches: number; readonly records: number }
  /** What had been sent by then. Status 0: there was no answer. */
  | { readonly ok: false; readonly batches: number; readonly sentRecords: number; readonly status: number }

/** Sends the records in batches, one after the other. The first that fails ends it. */
export async function sendLogs(
  fetch: typeof globalThis.fetch,
  { project, endpointHost, logstore }: LogUploadTarget,
  metadata: UploadMetadata,
  records: readonly LogRecord[],
): Promise<SendResult> {
  const address = `https://${project}.${endpointHost}/logstores/${logstore}/track`
  let batches = 0
  let sentRecords = 0
  for (const batch of splitBatches(records, metadata.uploadCode)) {
    const body = JSON.stringify({
      __topic__: 'marnu-client-log',
      __source__: `${metadata.platform}-${metadata.arch}`,
      __tags__: toWireTags(metadata),
      __logs__: batch,
    })
    const status = await postBatch(fetch, address, body)
    if (status < 200 || status > 299) return { ok: false, batches, sentRecords, status }
    batches++
    sentRecords += batch.length
  }
  return { ok: true, batches, records: sentRecords }
}

/** A record that is too large for any batch has one of its own. */
export function splitBatches(records: readonly LogRecord[], uploadCode: string): readonly (readonly WireRecord[])[] {
  const batches: WireRecord[][] = []
  let open: WireRecord[] = []
  let size = 0
  for (const record of records) {
    // The service writes a time of its own, that of the arrival.
    const wire = { ...record, uploadCode }
    const bytes = Buffer.byteLength(JSON.stringify(wire)) + RECORD_OVERHEAD_BYTES
    const isFull = open.length >= MAX_BATCH_RECORDS || size + bytes > MAX_BATCH_BYTES - ENVELOPE_RESERVE_BYTES
    if (open.length && isFull) {
      batches.push(open)
      open = []
      size = 0
    }
    open.push(wire)
    size += bytes
  }
  return open.length ? [...batches, open] : batches
}

async function postBatch(fetch: typeof globalThis.fetch, address: string, body: string): Promise<number> {
  try {
    const response = await fetch(address, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        'x-log-apiversion': '0.6.0',
        'x-log-bodyrawsize': String(Buffer.byteLength(body)),
      },
      body,
      // Nothing of it may go to where somebody else leads.
      redirect: 'error',
      signal: timeLimit(POST_TIMEOUT_MS),
    })
    await response.body?.cancel()
    return response.status
  } catch {
    return 0
  }
}
