/*
 * Tests the logger from its public functions down to the files on disk, then the write budget and
 * the daily files on their own. Records reach the disk asynchronously, so each test closes the log
 * before it reads the content back. Main log lines are compared as text, while agents' records are
 * parsed from JSON lines, in a file of their session or in a shared one.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { AgentLog, type AgentLogRecord } from './agentLog'
import { BoundedLogWriter, cleanupOldDailyLogs, DailyLogFile } from './logFiles'
import {
  closeLogging,
  configureLogging,
  createLogger,
  createMakerLogger,
  setLogLevel,
  writeCcDebugLine,
} from './logger'
import { makeTestDir } from './testProcesses'

let directory: string
let logsDir: string
beforeEach(() => {
  directory = makeTestDir()
  logsDir = path.join(directory, 'logs')
})
// Closing comes first, so that no stream is still writing when the directory is deleted. Most
// tests have closed the log already, so a second close has to be harmless.
afterEach(async () => {
  await closeLogging()
  fs.rmSync(directory, { recursive: true, force: true })
})

const session = '3f0c2f0e-9d51-4f2c-8d2b-2f6f0a3b1c4d'

/** Everything below the log directory, by name without the date. */
function written(): Record<string, string> {
  const files = fs.readdirSync(logsDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return Object.fromEntries(
    files.map((entry) => {
      const file = path.join(entry.parentPath, entry.name)
      // Makes the keys independent of the day, so `main-2026-03-09.log` becomes `main-DAY.log`.
      const name = path.relative(logsDir, file).replace(/\d{4}-\d\d-\d\d/, 'DAY')
      return [name, fs.readFileSync(file, 'utf8')]
    }),
  )
}

/**
 * A file that was not written arrives as the empty text, which `JSON.parse` rejects, so the test
 * fails instead of comparing nothing.
 */
const records = (text = '') =>
  text
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))

describe('the logger', () => {
  it('writes what was logged before its directory was known, without secrets', async () => {
    createLogger('boot').info('early\nsecond line', { password: 'hunter2', n: 1 })
    expect(fs.existsSync(logsDir)).toBe(false)
    configureLogging({ logsDir })
    createLogger('boot').debug('below the level')
    createLogger('boot').error('late')
    await closeLogging()
    // The line at the head of the file is skipped. That `late` comes third also proves that the
    // debug record was left out.
    const [, first, second, third] = written()['main-DAY.log']?.split('\n') ?? []
    expect(first).toMatch(/^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}[+-]\d\d:\d\d\] \[INFO\] \[boot\] early$/)
    expect(second).toBe('\tsecond line { password: [REDACTED], n: 1 }')
    expect(third).toMatch(/\[ERROR\] \[boot\] late$/)
  })

  it("writes agents' records to their session, and cuts after redacting", async () => {
    configureLogging({ logsDir })
    const log = createMakerLogger().child(session)
    // Exactly the longest message allowed, which must stay uncut.
    log.info('x'.repeat(131_072))
    // The secret begins just before the cut and must not survive in halves.
    log.fatal(`${'x'.repeat(131_040)} token=${'s'.repeat(100)}`)
    // The sequence number runs on across files: the session's two records took 0 and 1, so this
    // one gets 2 in the shared file.
    createMakerLogger('proxy').warn('no session', { a: 1 })
    await closeLogging()
    const files = written()
    const [whole, cut] = records(files[`sessions/${session}/DAY.jsonl`])
    expect(whole).toMatchObject({
      level: 'info',
      source: 'maker',
      scope: `maker/${session}`,
      sessionId: session,
      seq: 0,
    })
    expect(whole.msg).toHaveLength(131_072)
    // The secret starts at character 131,047, so cutting first at 131,072 would keep 25 letters of
    // it. Redacted, the message has 131,057 characters, or 131,065 with its `[FATAL] ` tag, and
    // fits whole.
    expect(cut.msg).toMatch(/^\[FATAL\] x+ token=\[REDACTED\]$|x+ token=\[REDAC.* \[log record truncated\]$/)
    expect(records(files['agent-DAY.jsonl'])).toMatchObject([
      { source: 'proxy', msg: 'no session {\n      "a": 1\n    }', seq: 2 },
    ])
  })

  it("reads Claude Code's debug lines and keeps those of another form whole", async () => {
    configureLogging({ logsDir })
    writeCcDebugLine('2026-03-09T07:30:15.120Z [WARN] [mcp] slow server', session)
    // A session id that is really a path must not become a directory name; its record goes to the
    // shared file.
    writeCcDebugLine('no form, Authorization: Bearer abc', '../../escape')
    await closeLogging()
    const files = written()
    const time = Date.UTC(2026, 2, 9, 7, 30, 15, 120)
    const expected = { ts: time, level: 'warn', source: 'cc-debug', scope: 'cc/mcp', msg: 'slow server' }
    expect(records(files[`sessions/${session}/DAY.jsonl`])).toMatchObject([expected])
    expect(records(files['agent-DAY.jsonl'])).toMatchObject([
      { level: 'debug', scope: 'cc', msg: 'no form, Authorization: [REDACTED]' },
    ])
  })

  it('never throws, also where nothing can be written', async () => {
    // A regular file in place of the directory makes both creating the directory and opening a log
    // fail.
    fs.writeFileSync(logsDir, 'a file')
    configureLogging({ logsDir, level: 'debug' })
    setLogLevel('info')
    const hostile = {
      get a() {
        throw new Error('getter')
      },
    }
    createLogger('x').info('value', hostile)
    // `JSON.stringify` throws on a bigint, so this value cannot be formatted the usual way.
    createMakerLogger().info('value', { loop: 1n })
    await closeLogging()
    expect(fs.readFileSync(logsDir, 'utf8')).toBe('a file')
  })
})

it('counts the records that a full budget drops', async () => {
  const writer = new BoundedLogWriter(10_000, 2)
  const log = new AgentLog(logsDir, writer)
  const record = (message: string): AgentLogRecord => ({
    time: new Date(),
    level: 'info',
    source: 'maker',
    scope: 'maker',
    sessionId: '',
    message,
  })
  // The loop never yields, so no write can finish and give its share of the budget back: two
  // records fill it and three are refused.
  for (const message of ['1', '2', 'lost', 'lost', 'lost']) log.write(record(message))
  // Gives the two writes time to finish. The next record then reports the three lost ones, which
  // used up no sequence numbers.
  await new Promise((resolve) => setTimeout(resolve, 100))
  log.write(record('3'))
  await log.close()
  expect(records(written()['agent-DAY.jsonl'])).toMatchObject([
    { msg: '1', seq: 0 },
    { msg: '2', seq: 1 },
    { msg: '3', seq: 2, droppedRecords: 3 },
  ])
})

it('begins a new file at local midnight and deletes only old dated ones', async () => {
  const file = new DailyLogFile({ directory: logsDir, prefix: 'main-', extension: '.log' }, new BoundedLogWriter())
  const names = ['main-2001-01-01.log', 'main-notes.log', 'other-2001-01-01.log']
  fs.mkdirSync(logsDir)
  for (const name of names) fs.writeFileSync(path.join(logsDir, name), '')
  // Lies far in the future, so that the cleanup, which goes by the real clock, keeps both new
  // files. One millisecond earlier still belongs to January 1.
  const midnight = new Date(2126, 0, 2).getTime()
  file.write(new Date(midnight - 1), 'before')
  file.write(new Date(midnight), 'after')
  await file.close()
  // Each opening starts a cleanup that nobody waits for; this awaited one makes the result
  // certain.
  await cleanupOldDailyLogs(logsDir, 'main-', '.log')
  expect(fs.readdirSync(logsDir).sort()).toEqual(['main-2126-01-01.log', 'main-2126-01-02.log', ...names.slice(1)])
})
