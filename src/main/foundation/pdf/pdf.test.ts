/*
 * Runs the PDF functions against a real helper process, whose worker is built once into a
 * temporary folder. The PDFs are put together by hand from page texts, so page count, size and
 * text are known exactly. Helper starts go through a wrapper that records them, which lets a test
 * show that none took place.
 */
import fs from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startHelper } from '../../../shell/helpers'
import { buildTestWorkers, makeTestDir } from '../testProcesses'
import { extractReviewPdfTextInChild, inspectPdfPagesInChild } from './pdfProcess'

const limits = { timeoutMs: 30_000, maxPages: 2, maxInputBytes: 10_000 }
let folder: string
const started: string[] = []
const start = (script: string, options: Parameters<typeof startHelper>[2]) => {
  started.push(options.serviceName)
  return startHelper(folder, script, options)
}
const read = (bytes: Buffer, maxChars = 100, changed = {}) =>
  extractReviewPdfTextInChild(start, bytes, maxChars, { ...limits, ...changed })

beforeAll(async () => {
  folder = makeTestDir()
  await buildTestWorkers(folder, 'reviewPdfUtilityProcess')
})
afterAll(() => fs.rmSync(folder, { recursive: true, force: true }))

/** Without the table of places, which readers rebuild. */
function pdfOf(...pages: string[]): Buffer {
  // Pages are numbered from 10 and their contents from 50, so two pages give "10 0 R 11 0 R". From
  // 41 pages on the numbers would collide.
  const kids = pages.map((_, index) => `${10 + index} 0 R`).join(' ')
  const objects = pages.flatMap((text, index) => {
    // The text goes in unescaped, so a lone parenthesis or a backslash in it would spoil the page.
    const content = `BT /F1 12 Tf 72 700 Td (${text}) Tj ET`
    return [
      `${10 + index} 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents ${50 + index} 0 R/Resources<</Font<</F1 3 0 R>>>>>> endobj`,
      `${50 + index} 0 obj <</Length ${content.length}>> stream\n${content}\nendstream endobj`,
    ]
  })
  const font = '3 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj'
  const root = `1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[${kids}]/Count ${pages.length}>> endobj`
  return Buffer.from(['%PDF-1.4', root, font, ...objects, 'trailer <</Root 1 0 R>>', '%%EOF'].join('\n'))
}

test('text comes page by page, within the limits; what is no PDF fails, and wrong limits start nothing', async () => {
  // Three pages meet a limit of two: the third is counted in numPages but not read, and that sets
  // clipped.
  expect(await read(pdfOf('First page', 'Second page', 'Third'))).toEqual({
    sections: ['First page', 'Second page'],
    pagesInspected: 2,
    numPages: 3,
    clipped: true,
  })
  // The limit of 15 characters cuts the second page in mid-word, after the 10 of the first.
  expect(await read(pdfOf('First page', 'Second page'), 15)).toMatchObject({
    sections: ['First page', 'Sec'],
    clipped: true,
  })
  expect(await read(pdfOf('Only'))).toMatchObject({ sections: ['Only'], clipped: false })
  await expect(read(Buffer.from('no pdf'))).rejects.toThrow(/PDF/)
  const count = started.length
  // A fraction, a zero and a size limit smaller than the document all fail with the same message.
  for (const changed of [{ timeoutMs: 1.5 }, { maxPages: 0 }, { maxInputBytes: 3 }]) {
    await expect(read(pdfOf('x'), 100, changed)).rejects.toThrow('invalid PDF extractor configuration')
  }
  expect(started).toHaveLength(count)
})

test('pages are described, those that are not there left out', async () => {
  // The second page draws a single space, which counts as no text and leaves the page blank.
  const pdf = pdfOf('First page', ' ')
  // Page 9 does not exist and is dropped without an error. The preview stops at 5 characters,
  // while textChars counts all 10.
  expect(await inspectPdfPagesInChild(start, pdf, { ...limits, pages: [1, 2, 9], previewChars: 5 })).toMatchObject({
    numPages: 2,
    pagesInspected: 2,
    pages: [
      { page: 1, width: 600, height: 800, textChars: 10, textPreview: 'First', blank: false },
      { page: 2, textChars: 0, blank: true },
    ],
  })
})
