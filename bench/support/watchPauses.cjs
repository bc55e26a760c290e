'use strict'
// Loaded into the host before its own code: notes the longest time for which its event loop answered nobody.
const fs = require('node:fs')
const { monitorEventLoopDelay } = require('node:perf_hooks')
const { isMainThread } = require('node:worker_threads')

const file = process.env.MARNU_PAUSES
if (isMainThread && file) {
  delete process.env.MARNU_PAUSES
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  // The timer that measures has a period of one millisecond itself.
  process.on('exit', () => fs.writeFileSync(file, String(delay.max / 1e6 - 1)))
}
