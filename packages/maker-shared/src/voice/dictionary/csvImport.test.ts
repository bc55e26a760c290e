/*
 * Checks which terms and counts come out of a CSV text, and which texts are refused as a whole.
 */
import { expect, test } from 'vitest'
import { readDictionaryCsv } from './csvImport'

/**
 * One character over the limit for a term.
 */
const long = 'a'.repeat(121)

test.each([
  ['\uFEFFMarnu\r\n\r\n marnu \nÅsa\rJosé', ['Marnu', 'Åsa', 'José'], 1, 0],
  ['"Smith, ""Jo"""  \n"two\nlines",\n', ['Smith, "Jo"', 'two lines'], 0, 0],
  [`${long}\nPelim,,`, ['Pelim'], 0, 1],
])('%j holds %j', (file, terms, duplicateRowCount, skippedTooLongCount) => {
  expect(readDictionaryCsv(file)).toEqual({ ok: true, terms, duplicateRowCount, skippedTooLongCount })
})

// A file whose sole term is too long is well formed, so it counts as empty.
test.each([
  ['name,role\n', 'invalidCsv'],
  ['6" nails', 'invalidCsv'],
  ['"open\n', 'invalidCsv'],
  ['"closed" again', 'invalidCsv'],
  ['a\0b', 'invalidCsv'],
  ['\uFEFF\r\n ,\n', 'empty'],
  ['', 'empty'],
  [long, 'empty'],
])('%j is no list: %s', (file, reason) => {
  expect(readDictionaryCsv(file)).toEqual({ ok: false, reason })
})
