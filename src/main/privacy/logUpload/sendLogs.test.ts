/*
 * Checks batching and the stop at the first failure against a fake fetch that notes how many
 * records each post holds.
 */
import { expect, it } from 'vitest'
import type { LogRecord } from './records'
import { sendLogs } from './sendLogs'
import type { UploadMetadata } from './uploadMetadata'

it('sends in batches that the service takes, and ends with the first that fails', async () => {
  const target = { region: 'cn', project: 'logs', logstore: 'client', endpointHost: 'cn-a.log.aliyuncs.com' }
  // A batch holds 3,129,344 bytes after the reserve: two records of 1.2 million fit, a third
  // doesn't, and the one of 4 million goes alone.
  const records: LogRecord[] = Array.from({ length: 5 }, (_, index) => ({
    ...{ time: 'now', level: 'INFO', scope: 'test' },
    message: String(index).repeat(index === 4 ? 4_000_000 : 1_200_000),
  }))
  const sizes: number[] = []
  const send = (statuses: readonly number[]) => {
    sizes.length = 0
    const fetch = async (_address: unknown, init?: RequestInit) => {
      sizes.push(JSON.parse(String(init?.body)).__logs__.length)
      return new Response(null, { status: statuses[sizes.length - 1] ?? 200 })
    }
    return sendLogs(fetch, target, { uploadCode: 'AAAA-BBBB' } as UploadMetadata, records)
  }
  expect(await send([])).toEqual({ ok: true, batches: 3, records: 5 })
  expect(sizes).toEqual([2, 2, 1])
  // The refused second batch counts neither as a batch nor towards the sent records.
  expect(await send([200, 403])).toEqual({ ok: false, batches: 1, sentRecords: 2, status: 403 })
})
