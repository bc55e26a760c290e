/*
 * Extracts the text of one PDF with pdf.js, within the page and character limits of the request.
 * serveOnePdfJob gives the message handler: it checks a message with isRequest, marks the job as
 * taken before any asynchronous work, and replies with what readPdfText yields, text or error,
 * under the request's id.
 */
import { getDocument, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { isPositive, type PdfText, type PdfTextRequest, SECTION_BREAK } from './protocol'

const MAX_ERROR_CHARS = 8000

/** Does the first valid job that comes, in the helper process. What isn't one gets no answer. */
export function serveOnePdfJob(reply: (message: unknown) => void): (message: unknown) => void {
  let isTaken = false
  return (message) => {
    if (isTaken || !isRequest(message)) return
    isTaken = true
    const { id } = message
    readPdfText(message).then(
      (result) => reply({ kind: 'result', id, ok: true, result }),
      (error) =>
        reply({ kind: 'result', id, ok: false, error: String(error?.message ?? error).slice(0, MAX_ERROR_CHARS) }),
    )
  }
}

function isRequest(message: unknown): message is PdfTextRequest {
  const { kind, id, data, maxInputBytes, maxChars, maxPages } = (message ?? {}) as Partial<PdfTextRequest>
  return (
    kind === 'extract' &&
    typeof id === 'string' &&
    data instanceof Uint8Array &&
    [maxInputBytes, maxChars, maxPages].every(isPositive) &&
    data.length <= Number(maxInputBytes)
  )
}

async function readPdfText({ data, maxChars, maxPages }: PdfTextRequest): Promise<PdfText> {
  const task = getDocument({
    data: new Uint8Array(data),
    verbosity: VerbosityLevel.ERRORS,
    isEvalSupported: false,
    disableFontFace: true,
    useSystemFonts: false,
  })
  const pdf = await task.promise
  const pagesInspected = Math.min(pdf.numPages, maxPages)
  const sections: string[] = []
  let left = maxChars
  // Pages beyond the limit count as more text without being read: 80 pages with maxPages 50 start
  // as clipped.
  let clipped = pdf.numPages > pagesInspected
  for (let number = 1; number <= pagesInspected && left > 0; number++) {
    const page = await pdf.getPage(number)
    const { items } = await page.getTextContent()
    const text = items
      .map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
      .join('')
      .trim()
    page.cleanup()
    if (!text) continue
    if (text.length > left) clipped = true
    sections.push(text.slice(0, left))
    // The break between sections counts too, since the receiver measures the joined text. With
    // maxChars 10, a page of 6 characters leaves 10 - 6 - 2 = 2; a next page of 5 is cut to 2, and
    // the joined text has 6 + 2 + 2 = 10.
    left -= text.length + SECTION_BREAK.length
  }
  if (left <= 0) clipped = true
  return { sections, pagesInspected, numPages: pdf.numPages, clipped }
}
