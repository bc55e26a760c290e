/*
 * Gets the text of a PDF by starting a helper process for one job, sending it the bytes and
 * waiting for whatever comes first: a matching reply, the helper's exit or the timeout. The reply
 * is checked against the same limits that went out with the request, and the helper is killed
 * whatever the outcome.
 */
import { randomUUID } from 'node:crypto'
import os from 'node:os'
import type { Shell } from '../../../../shell/types'
import { isPositive, isReviewPdfTextProcessResult, type PdfText, type PdfTextRequest } from './protocol'

export interface PdfTextLimits {
  readonly timeoutMs: number
  readonly maxPages: number
  readonly maxInputBytes: number
}

const PASSED_VARIABLES = ['PATH', 'SystemRoot', 'WINDIR', 'TMPDIR', 'TEMP', 'TMP', 'LANG', 'LC_ALL']

/**
 * The text of a PDF, read in a short-lived process with little memory and nothing of the user's environment: a crafted
 * file can take no more than that process down.
 */
export async function extractReviewPdfTextInChild(
  startHelper: Shell['startHelper'],
  bytes: Uint8Array,
  maxChars: number,
  { timeoutMs, maxPages, maxInputBytes }: PdfTextLimits,
): Promise<PdfText> {
  // A limit of 0, NaN or a fraction is refused, and input above maxInputBytes does not even start
  // a helper.
  if (![timeoutMs, maxPages, maxInputBytes, maxChars].every(isPositive) || bytes.length > maxInputBytes) {
    throw new Error('invalid PDF extractor configuration')
  }
  const helper = startHelper('reviewPdfUtilityProcess', {
    serviceName: 'marnu-review-pdf-extractor',
    workingDir: os.tmpdir(),
    env: Object.fromEntries(PASSED_VARIABLES.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : []))),
    heapMb: { old: 128, young: 8 },
  })
  let timer: NodeJS.Timeout | undefined
  try {
    return await new Promise<PdfText>((resolve, reject) => {
      const id = randomUUID()
      timer = setTimeout(() => reject(new Error('the PDF took too long to read')), timeoutMs)
      // Once the promise is settled, later events change nothing, such as the exit that follows
      // the kill below.
      helper.on('exit', () => reject(new Error('the PDF could not be read')))
      helper.on('message', (message) => {
        const reply = (message ?? {}) as { kind?: unknown; id?: unknown; result?: unknown; error?: unknown }
        // Messages of another kind or with another id are passed over, and the wait goes on.
        if (reply.kind !== 'result' || reply.id !== id) return
        const { result, error } = reply
        if (isReviewPdfTextProcessResult(result, maxChars, maxPages)) resolve(result)
        else reject(new Error(typeof error === 'string' ? error : 'the answer about the PDF is malformed'))
      })
      helper.send({ kind: 'extract', id, data: bytes, maxInputBytes, maxChars, maxPages } satisfies PdfTextRequest)
    })
  } finally {
    clearTimeout(timer)
    helper.kill()
  }
}
