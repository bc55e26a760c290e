'use strict'
// Loaded into the host before its own code: with each SIGUSR2 it notes how many bytes of its heap are in use.
const fs = require('node:fs')
const v8 = require('node:v8')
const vm = require('node:vm')
const { isMainThread } = require('node:worker_threads')

const file = process.env.MARNU_HEAP
if (isMainThread && file) {
  delete process.env.MARNU_HEAP
  v8.setFlagsFromString('--expose-gc')
  const collect = vm.runInNewContext('gc')
  process.on('SIGUSR2', () => {
    collect()
    fs.writeFileSync(file, String(process.memoryUsage().heapUsed))
  })
}
