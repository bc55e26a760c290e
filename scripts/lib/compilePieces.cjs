'use strict'
// Runs the host's pieces once, without starting the host, and keeps what was compiled for that.
const fs = require('node:fs')
const path = require('node:path')

const [folder, list] = process.argv.slice(2)
const pieces = JSON.parse(list)
const { load, scripts } = require(path.join(folder, 'pieces.js'))(pieces)

async function main() {
  for (const name of Object.keys(pieces)) await load(name)
  for (const [name, script] of scripts) {
    fs.writeFileSync(path.join(folder, pieces[name].compiled), script.createCachedData())
  }
  process.exit(0) // whatever a package may have started
}
main()
