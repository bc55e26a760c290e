/*
 * Reads PDFs with pdf.js, on the helper's side of the exchange. `serveOnePdfJob` gives back a
 * message handler that checks a request by hand, since it arrives untyped, and passes it to
 * `readText` or `inspectPages`. Both open the document, go through its pages one after another and
 * release each page's resources before the next. Success and failure alike end in one reply with
 * the request's id, by which the asking side knows it.
 */
import {
  getDocument,
  OPS,
  type PDFDocumentProxy,
  type PDFPageProxy,
  VerbosityLevel,
} from 'pdfjs-dist/legacy/build/pdf.mjs'
import {
  isPositive,
  type PdfInspection,
  type PdfInspectRequest,
  type PdfPage,
  type PdfText,
  type PdfTextRequest,
  SECTION_BREAK,
} from './pdfProtocol'

const MAX_ERROR_CHARS = 8000

/** Does the first valid job that comes, in the helper process. What isn't one gets no answer. */
export function serveOnePdfJob(reply: (message: unknown) => void): (message: unknown) => void {
  let isTaken = false
  return (message) => {
    if (isTaken || !isRequest(message)) return
    // Set before the work starts, so a second request that comes during it is ignored; an invalid
    // message before it has not used up the turn.
    isTaken = true
    const { id } = message
    const work = message.kind === 'extract' ? readText(message) : inspectPages(message)
    work.then(
      (result) => reply({ kind: 'result', id, ok: true, result }),
      (error) =>
        reply({ kind: 'result', id, ok: false, error: String(error?.message ?? error).slice(0, MAX_ERROR_CHARS) }),
    )
  }
}

function isRequest(message: unknown): message is PdfTextRequest | PdfInspectRequest {
  const { kind, id, data, maxInputBytes, maxPages, ...about } = (message ?? {}) as Partial<
    PdfTextRequest & Omit<PdfInspectRequest, 'kind'>
  >
  const isValid =
    typeof id === 'string' &&
    data instanceof Uint8Array &&
    [maxInputBytes, maxPages].every(isPositive) &&
    data.length <= Number(maxInputBytes)
  if (!isValid) return false
  if (kind === 'extract') return isPositive(about.maxChars)
  return (
    kind === 'inspect' && Number(about.previewChars) >= 0 && Array.isArray(about.pages) && about.pages.every(isPositive)
  )
}

function open(data: Uint8Array): Promise<PDFDocumentProxy> {
  // pdf.js may take over the buffer it is given and refuses a Node `Buffer`, which passes as a
  // `Uint8Array` in `isRequest`; hence a plain copy.
  return getDocument({
    data: new Uint8Array(data),
    verbosity: VerbosityLevel.ERRORS,
    isEvalSupported: false,
    disableFontFace: true,
    useSystemFonts: false,
  }).promise
}

async function readText({ data, maxChars, maxPages }: PdfTextRequest): Promise<PdfText> {
  const pdf = await open(data)
  const pagesInspected = Math.min(pdf.numPages, maxPages)
  const sections: string[] = []
  let left = maxChars
  let clipped = pdf.numPages > pagesInspected
  for (let number = 1; number <= pagesInspected && left > 0; number++) {
    const page = await pdf.getPage(number)
    const text = await textOf(page)
    page.cleanup()
    if (!text) continue
    if (text.length > left) clipped = true
    sections.push(text.slice(0, left))
    // The break counts as well, because the asking side measures the joined text. With `maxChars`
    // 10 and pages of 6 and 5 characters, the first leaves 10 - 6 - 2 = 2, the second is cut to 2,
    // and the join has 6 + 2 + 2 = 10.
    left -= text.length + SECTION_BREAK.length
  }
  if (left <= 0) clipped = true
  return { sections, pagesInspected, numPages: pdf.numPages, clipped }
}

async function textOf(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent()
  return items
    .map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
    .join('')
    .trim()
}

async function inspectPages({ data, pages, maxPages, previewChars }: PdfInspectRequest): Promise<PdfInspection> {
  const pdf = await open(data)
  // Pages past the end go before the cut, so they take no place: of 9, 2 and 3 in a document of 3
  // pages, a `maxPages` of 2 keeps 2 and 3.
  const wanted = pages.filter((page) => page <= pdf.numPages).slice(0, maxPages)
  const found: PdfPage[] = []
  for (const number of wanted) {
    const page = await pdf.getPage(number)
    found.push(await describePage(page, previewChars))
    page.cleanup()
  }
  return { numPages: pdf.numPages, pagesInspected: found.length, pages: found }
}

const IMAGE_OPS = new Set<number>([OPS.paintImageXObject, OPS.paintInlineImageXObject, OPS.paintImageMaskXObject])
const DRAW_OPS = new Set<number>([OPS.constructPath, OPS.fill, OPS.stroke, OPS.fillStroke, OPS.eoFill, OPS.shadingFill])

async function describePage(page: PDFPageProxy, previewChars: number): Promise<PdfPage> {
  // The page's own rotation is applied: 612 by 792 turned by 90 degrees comes as 792 by 612.
  const { width, height } = page.getViewport({ scale: 1 })
  const text = await textOf(page)
  // A page may be too complex to be taken apart, and still show its text.
  const operators = await page.getOperatorList().then(
    ({ fnArray }) => fnArray as readonly number[],
    () => null,
  )
  // Null, not 0, when the operators could not be read. A page without text is then reported as
  // unverified instead of blank.
  const count = (kinds: ReadonlySet<number>) => operators && operators.filter((kind) => kinds.has(kind)).length
  const [drawOps, imageOps] = [count(DRAW_OPS), count(IMAGE_OPS)]
  return {
    page: page.pageNumber,
    width,
    height,
    rotation: page.rotate,
    textChars: text.length,
    textPreview: text.slice(0, previewChars),
    drawOps,
    imageOps,
    blank: !text && drawOps === 0 && imageOps === 0,
    visibilityUnverified: !text && (drawOps !== 0 || imageOps !== 0),
  }
}
