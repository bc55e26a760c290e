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

requireNode()
await installPackages()
await installTestAgents()

/** Each starts whole apps with their browsers. */
const E2E_WORKERS = 3
const results = []
const reports = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-test-'))

async function step(name, work) {
  const started = Date.now()
  process.stdout.write(`\n== ${name}\n`)
  const { code, passed = 0, failed = 0 } = await work()
  results.push({ name, ok: code === 0, passed, failed, seconds: Math.round((Date.now() - started) / 1000) })
  return code === 0
}

async function vitest(name, args, env = process.env) {
  const report = path.join(reports, `${name}.json`)
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  const { code } = await run(tool('vitest'), ['run', ...args, ...reporters], { show: true, env })
  const counts = fs.existsSync(report) ? JSON.parse(fs.readFileSync(report, 'utf8')) : {}
  return { code, passed: counts.numPassedTests, failed: counts.numFailedTests }
}

await step('types and lint', () =>
  run(process.execPath, [path.join(root, 'scripts/check.mjs'), '.'], {
    show: true,
    env: { ...process.env, CI: 'true', MARNU_CHECK_WITHOUT_TESTS: '1' },
  }),
)
await build()
await requireBrowser()
await withDisplay(
  async (env) => {
    await step('unit tests', () => vitest('unit', [], env))
    await step('end-to-end tests', () =>
      vitest('e2e', ['--config', 'e2e/vitest.config.ts', `--maxWorkers=${E2E_WORKERS}`], env),
    )
  },
  { fail, installDebianPackages, count: E2E_WORKERS },
)

process.stdout.write('\n== summary\n')
for (const { name, ok, passed, failed, seconds } of results) {
  const counts = passed || failed ? `, ${passed} passed, ${failed} failed` : ''
  process.stdout.write(`${ok ? 'ok    ' : 'FAILED'} ${name} (${seconds} s${counts})\n`)
}
const sum = (key) => results.reduce((total, result) => total + result[key], 0)
process.stdout.write(`\n${sum('passed')} passed, ${sum('failed')} failed\n`)
fs.rmSync(reports, { recursive: true, force: true })
process.exit(results.every((result) => result.ok) ? 0 : 1)
