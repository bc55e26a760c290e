/*
 * Scans the sources of the settings for literal row and group titles and fails with the keys that
 * settingEntries.ts does not contain in single quotes.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'

const settingsDir = path.resolve(import.meta.dirname, '..')
const TITLE = /<Setting(?:Row|Group)\b[^>]*?\s(?:label|title)=\{t\('([\w.]+)'\)\}/g
/** Rows of one provider, which stand behind its name. */
const WITHIN_OTHERS = 'ConnectionSettings.tsx'

test('every row and group with a name of its own can be searched for', () => {
  const listed = fs.readFileSync(path.join(import.meta.dirname, 'settingEntries.ts'), 'utf8')
  const files = fs.readdirSync(settingsDir, { recursive: true, encoding: 'utf8' })
  const titles = files
    .filter((file) => /^\w+\.tsx$|Settings\.tsx$/.test(file) && !file.endsWith(WITHIN_OTHERS))
    .flatMap((file) => [...fs.readFileSync(path.join(settingsDir, file), 'utf8').matchAll(TITLE)])
    .map(([, key]) => key)
  // Guards the check below: if the pattern or the file filter matched nothing, an empty list would
  // pass it.
  expect(titles).toContain('settings.general.language')
  // A new one is a line in settingEntries.ts.
  expect(titles.filter((key) => !listed.includes(`'${key}'`))).toEqual([])
})
