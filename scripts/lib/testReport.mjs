import fs from 'node:fs'
import path from 'node:path'

const firstLine = (text = '') => text.split('\n').find((line) => line.trim()) ?? 'no reason given'

/** What vitest's JSON report says: how many tests passed, and which failed for what. */
export function readTestReport(reportFile, root) {
  const files = fs.existsSync(reportFile) ? JSON.parse(fs.readFileSync(reportFile, 'utf8')).testResults : []
  const passedOf = (file) => file.assertionResults.filter(({ status }) => status === 'passed').length
  const nameOf = (file) => path.relative(root, file.name)
  const failures = files.flatMap((file) => {
    const failed = file.assertionResults.filter(({ status }) => status === 'failed')
    if (!failed.length && file.status === 'failed')
      return [{ file: nameOf(file), test: 'the file itself', reason: firstLine(file.message) }]
    return failed.map(({ fullName, failureMessages }) => ({
      file: nameOf(file),
      test: fullName,
      reason: firstLine(failureMessages?.[0]),
    }))
  })
  const sum = (list) => list.reduce((total, file) => total + passedOf(file), 0)
  return {
    passed: sum(files),
    failures,
    passedIn: (names) => sum(files.filter((file) => names.includes(nameOf(file)))),
  }
}
