/*
 * Checks what the app writes to its log folder, by reading the files from disk. One test makes the
 * host crash and starts the app again on the same home, which must name the cause; the other
 * follows an agent's work into the log of its session.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, spawnHost, startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

/**
 * A folder that doesn't exist yet gives an empty string, so callers can poll before the first line
 * is written. Subfolders are skipped: the logs of sessions have to be asked for by `folder`.
 */
const logsOf = (home: string, folder = '') => {
  const directory = path.join(home, 'data/logs', folder)
  const files = fs.existsSync(directory) ? fs.readdirSync(directory, { withFileTypes: true }) : []
  return files.flatMap((file) => (file.isFile() ? fs.readFileSync(path.join(directory, file.name), 'utf8') : [])).join()
}

test('a crash of the host is told with its cause, and diagnosed by the next start', async () => {
  const home = freshHome()
  const fault = path.join(home, 'fault.mjs')
  // Loaded into the host before its own code. It throws from a timer, which no caller can catch,
  // and only once the run markers exist, because the next start needs them for its diagnosis.
  // Worker threads load it too, hence the check for the main thread.
  fs.writeFileSync(
    fault,
    `import fs from 'node:fs'
    import { isMainThread } from 'node:worker_threads'
    const hasBegun = () => fs.existsSync(${JSON.stringify(path.join(home, 'data/diagnostics/run-markers'))})
    if (isMainThread) setInterval(() => { if (hasBegun()) throw new Error('out of luck') }, 500)`,
  )
  const crashed = await spawnHost(home, { env: { NODE_OPTIONS: `--import=${fault}` } })
  expect(await crashed.ended).toBe(1)
  expect(logsOf(home)).toContain('out of luck')
  await startApp({ home })
  await until('the diagnosis', async () => logsOf(home).includes('an earlier run ended abnormally: error-exit'))
  expect(logsOf(home)).toContain("reason: 'uncaught-exception'")
})

test('what an agent does for a session stands in the log of that session, in full when the user wants it', async () => {
  const model = await modelServer([{ answer: { text: 'Hello.' } }])
  const app = await startApp()
  const { page, home } = app
  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await page.getByRole('menuitem', { name: 'About' }).click()
  await page.getByRole('switch', { name: 'Detailed logs' }).click()
  await openSession(app, model)
  await say(page, 'greet me')
  await page.getByRole('log').getByText('Hello.').waitFor()
  const sessionId = page.url().split('/').at(-1) ?? ''
  const sources = () =>
    new Set([...logsOf(home, `sessions/${sessionId}`).matchAll(/"source":"([\w-]+)"/g)].map((m) => m[1]))
  // Both sources must have written before the check for the key below, which an empty log would
  // pass.
  await until('the log of the session', async () => sources().has('maker') && sources().has('cc-debug'))
  expect(logsOf(home, `sessions/${sessionId}`)).not.toContain('dummy-key')
  await model.close()
})
