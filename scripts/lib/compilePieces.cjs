'use strict'
// Runs the host's pieces once, without starting the host, and keeps what was compiled for that.
const fs = require('node:fs')
const path = require('node:path')

const [folder, listFile] = process.argv.slice(2)
const pieces = JSON.parse(fs.readFileSync(path.join(folder, listFile), 'utf8'))
const { load, scripts } = require(path.join(folder, 'pieces.js'))(pieces)

async function main() {
  for (const name of Object.keys(pieces)) await load(name)
  for (const [name, script] of scripts) {
    fs.writeFileSync(path.join(folder, pieces[name].compiled), script.createCachedData())
  }
  process.exit(0) // whatever a package may have started
}
main()
