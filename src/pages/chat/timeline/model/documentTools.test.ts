/*
 * Runs both readers of document tool results over the same answers: the path comes from a
 * successful writing tool alone, the hint from a failed call of a known tool. Both spellings of a
 * tool name occur.
 */
import { expect, test } from 'vitest'
import { documentPath, documentToolFailureHint } from './documentTools'

test.each([
  ['mcp__marnu_docs__make_docx', { ok: true, path: '/work/a.docx', bytes: 9 }, ['/work/a.docx'], null],
  ['mcp:marnu_docs:make_xlsx', { ok: false, message: 'no', data: { hint: ' Try b.xlsx. ' } }, [], 'Try b.xlsx.'],
  ['mcp__marnu_docs__read_sheet', { ok: false, data: { hint: '', message: 'Cut' } }, [], 'Cut'],
  ['mcp__marnu_docs__read_sheet', { ok: true, path: '/work/a.xlsx' }, [], null],
  ['mcp__other__list', { ok: false, path: '/work/a.docx', data: { hint: 'x' } }, [], null],
  ['mcp__marnu_docs__render_pdf', 'Error: cut off', [], null],
])('%s with %j', (tool, answer, path, hint) => {
  // The plain string stays as it is, to try an answer that is no JSON.
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer)
  expect([documentPath(tool, text), documentToolFailureHint(tool, text)]).toEqual([path, hint])
})
