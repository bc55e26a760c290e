import { randomUUID } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { recordOf } from '@marnu/maker-shared/records'
import { systemClock } from '../../foundation/clock'
import type { ModelAnswer } from '../../modelProxy/types'
import type { ElsewhereRequest } from '../../providers/types'
import { RunLine } from '../agents/line/runLine'
import { Talk } from '../agents/line/talk'
import type { AskRuns, RunTiming } from '../agents/line/types'
import { MAX_BODY_CHARS, MODEL_TIMING, OPEN_LIMIT_MS } from './limits'

const pack = promisify(gzip)

/** The provider is named as on the other computer. */
export type DeviceModelRequest = ElsewhereRequest

export interface AskingOptions {
  readonly signal?: AbortSignal
  readonly timing?: Partial<RunTiming>
}

/**
 * Has a model request answered by another computer, with the credentials of that one. Resolves with the beginning of the
 * answer. Fails where the computer can't be reached (with the `code` of the line) or has refused (`FarError`, with a `reason`
 * where it has given one).
 */
export async function requestFromDevice(
  ask: AskRuns,
  { agent, sessionId, providerId, path, headers, body }: DeviceModelRequest,
  { signal, timing: changed }: AskingOptions = {},
): Promise<ModelAnswer> {
  const packed = (await pack(body)).toString('base64')
  if (packed.length > MAX_BODY_CHARS) throw new Error('the request is too long for another computer')
  const timing = { ...MODEL_TIMING, ...changed }
  const run = randomUUID()
  signal?.throwIfAborted()
  await ask('open', { run }, { timeoutMs: OPEN_LIMIT_MS })

  return new Promise((resolve, reject) => {
    // The agent reads as fast as it can; what has come meanwhile is kept.
    const content = new Readable({
      read() {},
      destroy(error, done) {
        end('the answer is not wanted any more')
        done(error)
      },
    })
    // Whoever reads it meets the error there.
    content.on('error', () => {})
    const talk = new Talk({
      answer: async () => null,
      hear(topic, data) {
        if (topic === 'head') resolve(readHead(data, content))
        if (topic === 'data' && typeof data === 'string') content.push(Buffer.from(data, 'base64'))
      },
    })
    const line = new RunLine({ run, ask, talk, timing, clock: systemClock, onLost: (error) => talk.end(error) })
    function end(reason: string): void {
      line.close()
      talk.end(new Error(reason))
    }
    line.begin()
    talk.ask('request', { agent, sessionId, providerId, path, headers, body: packed }, signal).then(
      () => {
        content.push(null)
        end('the answer is over')
        reject(new Error('the other computer has answered nothing'))
      },
      (error) => {
        // The signal says why, which the user reads.
        const reason = signal?.aborted ? signal.reason : error
        content.destroy(reason)
        reject(reason)
      },
    )
  })
}

function readHead(data: unknown, body: Readable): ModelAnswer {
  const { status, headers } = recordOf(data)
  return {
    status: Number.isInteger(status) ? Number(status) : 502,
    headers: recordOf(headers) as IncomingHttpHeaders,
    body,
  }
}
