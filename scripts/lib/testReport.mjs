/*
 * Boils a JSON test report down to a number of passed tests and a flat list of failures, each with
 * one line of reason. Files go by their path relative to `root`, both in the failures and in the
 * names that `passedIn` takes. The report is read once, and `passedIn` counts from what was read
 * then.
 */
import fs from 'node:fs'
import path from 'node:path'

const firstLine = (text = '') => text.split('\n').find((line) => line.trim()) ?? 'no reason given'

/** Where in its own file a test has failed. */
function placeIn(file, text = '') {
  // For a.test.ts, the text "a.test.ts:12:5" gives 12; the column is dropped.
  const line = text.match(new RegExp(`${path.basename(file).replaceAll('.', '\\.')}:(\\d+):\\d+`))?.[1]
  return line ? ` (line ${line})` : ''
}

/** What vitest's JSON report says: how many tests passed, and which failed for what, with pictures of their windows. */
export function readTestReport(reportFile, root) {
  // Without a report there are no failures either, and `passed` is 0.
  const files = fs.existsSync(reportFile) ? JSON.parse(fs.readFileSync(reportFile, 'utf8')).testResults : []
  const passedOf = (file) => file.assertionResults.filter(({ status }) => status === 'passed').length
  const nameOf = (file) => path.relative(root, file.name)
  const failures = files.flatMap((file) => {
    // A pending test never finished, so it counts as failed.
    const failed = file.assertionResults.filter(({ status }) => status === 'failed' || status === 'pending')
    if (!failed.length && file.status === 'failed')
      return [{ file: nameOf(file), test: 'the file itself', reason: firstLine(file.message), pictures: [] }]
    return failed.map(({ fullName, status, failureMessages: [message] = [], meta }) => ({
      file: nameOf(file),
      test: fullName,
      reason:
        status === 'pending' ? 'its process ended before it did' : firstLine(message) + placeIn(file.name, message),
      pictures: meta?.pictures ?? [],
    }))
  })
  const sum = (list) => list.reduce((total, file) => total + passedOf(file), 0)
  return {
    passed: sum(files),
    failures,
    passedIn: (names) => sum(files.filter((file) => names.includes(nameOf(file)))),
  }
}
