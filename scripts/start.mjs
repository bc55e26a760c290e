// npm start: installs and builds what is missing or has changed, then runs the app.
import { spawn } from 'node:child_process'
import path from 'node:path'
import { build, fail, installPackages, requireBrowser, requireNode } from './lib/prepare.mjs'
import { root } from './lib/run.mjs'

requireNode()
if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  fail(
    'Marnu opens a window, and there is no display here: start it from a desktop session, or with "xvfb-run -a npm start".',
  )
}
await installPackages()
await build()
await requireBrowser()

const entry = path.join(root, 'dist/main/start.js')
const app = spawn(process.execPath, [entry, ...process.argv.slice(2)], { stdio: 'inherit' })
// Catching these signals keeps this process alive until the app has ended, so that the exit below
// can pass on the result.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.kill(signal))
// An app that ends with 3 gives 3 here; one ended by a signal has a null code and gives 1.
app.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)))
