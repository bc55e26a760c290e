/** What the helper process is asked for. It answers the first request and no other. */
export interface PdfTextRequest {
  readonly kind: 'extract'
  readonly id: string
  readonly data: Uint8Array
  readonly maxInputBytes: number
  readonly maxChars: number
  readonly maxPages: number
}

export interface PdfText {
  /** The text of each page that has one. */
  readonly sections: readonly string[]
  readonly pagesInspected: number
  readonly numPages: number
  /** There is more text than the sections hold. */
  readonly clipped: boolean
}

export const SECTION_BREAK = '\n\n'

export const isPositive = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0

/** The answer comes from a process that has read a foreign file. */
export function isReviewPdfTextProcessResult(value: unknown, maxChars: number, maxPages: number): value is PdfText {
  const { sections, pagesInspected, numPages, clipped } = (value ?? {}) as Partial<Record<keyof PdfText, unknown>>
  return (
    Array.isArray(sections) &&
    sections.every((section) => typeof section === 'string') &&
    sections.join(SECTION_BREAK).length <= maxChars &&
    Number.isInteger(pagesInspected) &&
    Number.isInteger(numPages) &&
    (pagesInspected as number) >= 0 &&
    (pagesInspected as number) <= maxPages &&
    (numPages as number) >= (pagesInspected as number) &&
    typeof clipped === 'boolean'
  )
}
