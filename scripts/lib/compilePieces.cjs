'use strict'
// Runs the host's pieces once, without starting the host, and keeps what was compiled for that.
const fs = require('node:fs')
const path = require('node:path')

const folder = process.argv[2]
const { load, pieces, scripts } = require(path.join(folder, 'pieces.js'))

async function main() {
  for (const name of Object.keys(pieces)) await load(name)
  for (const [name, script] of scripts) {
    fs.writeFileSync(path.join(folder, pieces[name].compiled), script.createCachedData())
  }
  process.exit(0) // whatever a package may have started
}
main()
