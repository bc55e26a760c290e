// npm test: types, lint, unit tests, the build and the end-to-end tests, with one summary at the end.
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { withDisplay } from './lib/display.mjs'
import {
  build,
  fail,
  installDebianPackages,
  installPackages,
  installTestAgents,
  requireBrowser,
  requireNode,
} from './lib/prepare.mjs'
import { root, run, tool } from './lib/run.mjs'
import { readTestReport } from './lib/testReport.mjs'

requireNode()
await installPackages()
await installTestAgents()

/** Each starts whole apps with their browsers. */
const E2E_WORKERS = 3
/** More than these fail for a reason that a second run doesn't mend. */
const MOST_FILES_TO_REPEAT = 12
/** For each of the two steps that need the network. */
const PROGRAMS_LIMIT_MS = 3 * 60_000
/**
 * Tests let agents use them, and are left out where they can't be had soon: a phone's bridge, a form to fill in, programs to
 * speak into, and a host to log in to.
 */
const USED_PROGRAMS = {
  adb: '/usr/bin/adb',
  'at-spi2-core': '/usr/libexec/at-spi-bus-launcher',
  curl: '/usr/bin/curl',
  'dbus-daemon': '/usr/bin/dbus-run-session',
  openbox: '/usr/bin/openbox',
  'openssh-client': '/usr/bin/ssh-agent',
  'openssh-server': '/usr/sbin/sshd',
  pulseaudio: '/usr/bin/pulseaudio',
  'pulseaudio-utils': '/usr/bin/pactl',
  xclip: '/usr/bin/xclip',
  xdotool: '/usr/bin/xdotool',
  xterm: '/usr/bin/xterm',
  zenity: '/usr/bin/zenity',
}

const displayOptions = { fail, installDebianPackages }
const results = []
const reports = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-test-'))

async function step(name, work) {
  const started = Date.now()
  process.stdout.write(`\n== ${name}\n`)
  const { code, passed = 0, failures = [], repeated = [] } = await work()
  results.push({ name, ok: code === 0, passed, failures, repeated, seconds: Math.round((Date.now() - started) / 1000) })
}

async function runVitest(name, args, workers, env) {
  const report = path.join(reports, `${name}.json`)
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  const { code } = await run(
    tool('vitest'),
    ['run', ...args, ...(workers ? [`--maxWorkers=${workers}`] : []), ...reporters],
    { show: true, env },
  )
  return { code, ...readTestReport(report, root) }
}

/**
 * Files with a failure run a second time, by themselves and afresh: what only a starved machine breaks must not hold
 * up a change. The summary names them.
 */
async function vitest(name, args, workers, env) {
  const first = await runVitest(name, args, workers, env)
  const files = [...new Set(first.failures.map((failure) => failure.file))]
  if (first.code === 0 || !files.length || files.length > MOST_FILES_TO_REPEAT) return first
  process.stdout.write(`\n== ${name} once more: ${files.join(', ')}\n`)
  // A window that the first run has left behind would take the focus.
  const second = await withDisplay(
    (afresh) => runVitest(`${name}-again`, [...args, ...files], 1, afresh),
    displayOptions,
  )
  const passed = first.passed - first.passedIn(files) + second.passed
  return { code: second.code, passed, failures: second.failures, repeated: first.failures }
}

await step('types and lint', () =>
  run(process.execPath, [path.join(root, 'scripts/check.mjs'), '.'], {
    show: true,
    env: { ...process.env, CI: 'true', MARNU_CHECK_WITHOUT_TESTS: '1' },
  }),
)
await build()
await requireBrowser()
const missing = Object.entries(USED_PROGRAMS).flatMap(([name, file]) => (fs.existsSync(file) ? [] : [name]))
if (missing.length) await installDebianPackages(missing, { limitMs: PROGRAMS_LIMIT_MS })
await withDisplay(
  async (env) => {
    const office = installOffice().catch((error) => process.stderr.write(`${error}\n`))
    await step('unit tests', () => vitest('unit', [], undefined, env))
    await office
    await step('end-to-end tests', () => vitest('e2e', ['--config', 'e2e/vitest.config.ts'], E2E_WORKERS, env))
  },
  { ...displayOptions, count: E2E_WORKERS },
)

/** It opens what agents write. Where it can't be had soon, that test is left out. */
async function installOffice() {
  if (fs.existsSync('/usr/bin/soffice')) return
  const parts = ['writer', 'calc', 'impress'].map((part) => `libreoffice-${part}-nogui`)
  await installDebianPackages(parts, { limitMs: PROGRAMS_LIMIT_MS })
}

const list = (failures) =>
  failures
    .flatMap(({ file, test, reason, pictures }) => [
      `       ${file}: ${test}\n`,
      ...[reason, ...pictures].map((line) => `         ${line}\n`),
    ])
    .join('')

process.stdout.write('\n== summary\n')
for (const { name, ok, passed, failures, repeated, seconds } of results) {
  const counts = passed || failures.length ? `, ${passed} passed, ${failures.length} failed` : ''
  process.stdout.write(`${ok ? 'ok    ' : 'FAILED'} ${name} (${seconds} s${counts})\n`)
  if (repeated.length) process.stdout.write(`       needed a second run:\n${list(repeated)}`)
  if (failures.length) process.stdout.write(`       failed:\n${list(failures)}`)
  else if (!ok) process.stdout.write('       the reason stands above\n')
}
fs.rmSync(reports, { recursive: true, force: true })
process.exit(results.every((result) => result.ok) ? 0 : 1)
