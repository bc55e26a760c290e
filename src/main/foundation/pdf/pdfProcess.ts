/*
 * Gets text or page descriptions out of PDF bytes through a helper process that serves a single
 * request. The two exported functions each build a job, judge its own numbers and bring the check
 * for its answer; `ask` does the rest. It refuses bad limits before a process is started, then
 * settles on whichever comes first: a matching reply, an exit or the timeout. However that ends,
 * the helper is killed.
 */
import { randomUUID } from 'node:crypto'
import os from 'node:os'
import type { Shell } from '../../../shell/types'
import { helperEnvironment } from '../helperEnvironment'
import {
  isPositive,
  isReviewPdfInspectResult,
  isReviewPdfTextProcessResult,
  type PdfInspection,
  type PdfInspectRequest,
  type PdfText,
  type PdfTextRequest,
} from './pdfProtocol'

export interface PdfLimits {
  readonly timeoutMs: number
  readonly maxPages: number
  readonly maxInputBytes: number
}

// A PDF is read in a short-lived process with little memory and nothing of the user's environment: a crafted file can
// take no more than that process down.

export function extractReviewPdfTextInChild(
  startHelper: Shell['startHelper'],
  data: Uint8Array,
  maxChars: number,
  limits: PdfLimits,
): Promise<PdfText> {
  const isResult = (value: unknown) => isReviewPdfTextProcessResult(value, maxChars, limits.maxPages)
  return ask(startHelper, { kind: 'extract', data, maxChars }, isPositive(maxChars), limits, isResult)
}

export function inspectPdfPagesInChild(
  startHelper: Shell['startHelper'],
  data: Uint8Array,
  { pages, previewChars, ...limits }: PdfLimits & Pick<PdfInspectRequest, 'pages' | 'previewChars'>,
): Promise<PdfInspection> {
  // Zero preview characters and an empty list of pages are both valid; page 0 is not, as pages
  // count from 1.
  const isValid = Number.isSafeInteger(previewChars) && previewChars >= 0 && pages.every(isPositive)
  const isResult = (value: unknown) => isReviewPdfInspectResult(value, limits.maxPages)
  return ask(startHelper, { kind: 'inspect', data, pages, previewChars }, isValid, limits, isResult)
}

type Job =
  | Pick<PdfTextRequest, 'kind' | 'data' | 'maxChars'>
  | Pick<PdfInspectRequest, 'kind' | 'data' | 'pages' | 'previewChars'>

async function ask<Result>(
  startHelper: Shell['startHelper'],
  job: Job,
  isValid: boolean,
  { timeoutMs, maxPages, maxInputBytes }: PdfLimits,
  isResult: (value: unknown) => boolean,
): Promise<Result> {
  // `isPositive` takes whole numbers above 0 only, so a timeout of `NaN`, `Infinity` or 0.5 is
  // refused here.
  if (!isValid || ![timeoutMs, maxPages, maxInputBytes].every(isPositive) || job.data.length > maxInputBytes) {
    throw new Error('invalid PDF extractor configuration')
  }
  const helper = startHelper('reviewPdfUtilityProcess', {
    serviceName: 'marnu-review-pdf-extractor',
    workingDir: os.tmpdir(),
    env: helperEnvironment(),
    heapMb: { old: 128, young: 8 },
  })
  let timer: NodeJS.Timeout | undefined
  try {
    return await new Promise<Result>((resolve, reject) => {
      const id = randomUUID()
      timer = setTimeout(() => reject(new Error('the PDF took too long to read')), timeoutMs)
      // An exit that follows the kill below changes nothing: the promise is settled by then.
      helper.on('exit', () => reject(new Error('the PDF could not be read')))
      helper.on('message', (message) => {
        const reply = (message ?? {}) as { kind?: unknown; id?: unknown; result?: unknown; error?: unknown }
        if (reply.kind !== 'result' || reply.id !== id) return
        const { result, error } = reply
        // A failed job's reply has no `result`, so it fails this check too and its `error` text
        // becomes the message.
        if (isResult(result)) resolve(result as Result)
        else reject(new Error(typeof error === 'string' ? error : 'the answer about the PDF is malformed'))
      })
      helper.send({ ...job, id, maxInputBytes, maxPages })
    })
  } finally {
    clearTimeout(timer)
    helper.kill()
  }
}
