import fs from 'node:fs'

/**
 * Lets Node write a report when it dies of a fatal error, such as memory that has run out. Only where the report can
 * leave out the environment, which holds the user's keys; false on an earlier Node.
 */
export function startCrashReporter(directory: string): boolean {
  const report: NodeJS.ProcessReport & { excludeEnv?: boolean } = process.report
  if (!('excludeEnv' in report)) return false
  fs.mkdirSync(directory, { recursive: true })
  report.excludeEnv = true
  report.directory = directory
  report.reportOnFatalError = true
  return true
}
