'use strict'
// Loaded into the host before its own code: notes the longest time for which its event loop answered nobody. SIGUSR2
// limits that to a part of its life: the first one begins it, the second one ends it.
const fs = require('node:fs')
const { monitorEventLoopDelay } = require('node:perf_hooks')
const { isMainThread } = require('node:worker_threads')

const file = process.env.MARNU_PAUSES
if (isMainThread && file) {
  delete process.env.MARNU_PAUSES
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  process.once('SIGUSR2', () => {
    delay.reset()
    process.once('SIGUSR2', () => delay.disable())
  })
  // The timer that measures has a period of one millisecond itself.
  process.on('exit', () => fs.writeFileSync(file, String(delay.max / 1e6 - 1)))
}
