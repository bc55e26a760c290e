#!/usr/bin/env node
// marnu [folder | link …]: opens it in the running app, or starts one that goes on when the terminal is closed.
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fail, requireNode } from './lib/prepare.mjs'
import { root } from './lib/run.mjs'

/** Nobody waits longer for a window. */
const WATCH_MS = 60_000

requireNode()
const args = process.argv.slice(2).map(inFull)
const entry = path.join(root, 'dist/main/start.js')
// Whoever wants to read along stays, and so does whoever has to wait for a first build.
if (process.env.TOVRA_LOG_LEVEL || !fs.existsSync(entry)) {
  process.argv.splice(2, args.length, ...args)
  await import('./start.mjs')
} else {
  await startAlone()
}

/** The app works elsewhere, so that it holds no folder that the user may want to remove. */
function inFull(arg) {
  // Explorer's C:\ arrives as C:", which the app knows how to read.
  if (arg.startsWith('-') || /^[a-z][\w+.-]+:/i.test(arg) || /^[a-z]:"$/i.test(arg)) return arg
  const file = path.resolve(arg)
  return fs.existsSync(file) ? file : fail(`${arg} does not exist.`)
}

async function startAlone() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-start-'))
  const report = path.join(folder, 'output')
  const output = fs.openSync(report, 'w')
  const stdio = ['ignore', output, output, 'ipc']
  const app = spawn(process.execPath, [entry, ...args], { cwd: root, detached: true, stdio })
  // It ends when it has handed over or can't start, and speaks up once its window is there.
  const code = await new Promise((resolve) => {
    app.on('exit', (code) => resolve(code ?? 1))
    app.on('message', () => resolve(0))
    setTimeout(resolve, WATCH_MS, 0)
  })
  process.stderr.write(fs.readFileSync(report))
  try {
    fs.rmSync(folder, { recursive: true })
  } catch {
    // Windows keeps what a running app has open.
  }
  process.exit(code)
}
