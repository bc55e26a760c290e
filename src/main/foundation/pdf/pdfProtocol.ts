interface PdfRequest {
  readonly id: string
  readonly data: Uint8Array
  readonly maxInputBytes: number
  readonly maxPages: number
}

/** What the helper process is asked for. It answers the first request and no other. */
export interface PdfTextRequest extends PdfRequest {
  readonly kind: 'extract'
  readonly maxChars: number
}

export interface PdfInspectRequest extends PdfRequest {
  readonly kind: 'inspect'
  /** From 1. */
  readonly pages: readonly number[]
  readonly previewChars: number
}

export interface PdfText {
  /** The text of each page that has one. */
  readonly sections: readonly string[]
  readonly pagesInspected: number
  readonly numPages: number
  /** There is more text than the sections hold. */
  readonly clipped: boolean
}

export interface PdfPage {
  readonly page: number
  /** In points. */
  readonly width: number
  readonly height: number
  readonly rotation: number
  readonly textChars: number
  readonly textPreview: string
  /** Null when they were not counted. */
  readonly drawOps: number | null
  readonly imageOps: number | null
  readonly blank: boolean
  /** Something is drawn, but whether it can be seen is not known. */
  readonly visibilityUnverified: boolean
}

export interface PdfInspection {
  readonly numPages: number
  readonly pagesInspected: number
  readonly pages: readonly PdfPage[]
}

export const SECTION_BREAK = '\n\n'

type Fields<T> = Partial<Record<keyof T, unknown>>

export const isPositive = (value: unknown): value is number => isCount(value) && value > 0
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

// The answers come from a process that has read a foreign file.

export function isReviewPdfTextProcessResult(value: unknown, maxChars: number, maxPages: number): value is PdfText {
  const { sections, pagesInspected, numPages, clipped } = (value ?? {}) as Fields<PdfText>
  return (
    Array.isArray(sections) &&
    sections.every((section) => typeof section === 'string') &&
    sections.join(SECTION_BREAK).length <= maxChars &&
    isCount(pagesInspected) &&
    isCount(numPages) &&
    pagesInspected <= maxPages &&
    numPages >= pagesInspected &&
    typeof clipped === 'boolean'
  )
}

export function isReviewPdfInspectResult(value: unknown, maxPages: number): value is PdfInspection {
  const { numPages, pagesInspected, pages } = (value ?? {}) as Fields<PdfInspection>
  return (
    isCount(numPages) &&
    isCount(pagesInspected) &&
    pagesInspected <= maxPages &&
    Array.isArray(pages) &&
    pages.length === pagesInspected &&
    pages.every(isPage)
  )
}

function isPage(value: unknown): value is PdfPage {
  const page = (value ?? {}) as Fields<PdfPage>
  return (
    isPositive(page.page) &&
    [page.width, page.height].every(Number.isFinite) &&
    Number.isInteger(page.rotation) &&
    isCount(page.textChars) &&
    typeof page.textPreview === 'string' &&
    [page.drawOps, page.imageOps].every((count) => count === null || isCount(count)) &&
    [page.blank, page.visibilityUnverified].every((flag) => typeof flag === 'boolean')
  )
}
