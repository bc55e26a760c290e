'use strict'
// Loads the host's code in pieces. Their compiled form was kept at the build, which Node doesn't do for modules: without
// it the host would compile for longer than it does anything else at its start.
const fs = require('node:fs')
const path = require('node:path')
const vm = require('node:vm')

const nextTurn = () => new Promise(setImmediate)

/**
 * @param {Record<string, { imports: string[], compiled: string }>} pieces By name: the pieces that it imports, and the file of
 * its compiled form.
 */
module.exports = function createLoader(pieces) {
  const modules = new Map()
  const scripts = new Map()

  /** Before each piece the host answers what has come in meanwhile. */
  async function load(name) {
    await nextTurn() // whoever asks for it has work of this turn to end
    for (const piece of inOrder(name)) {
      if (modules.has(piece)) continue
      await nextTurn()
      if (!modules.has(piece)) run(piece)
    }
    return modules.get(name).exports
  }

  /** What a piece needs, and then the piece itself. */
  function inOrder(name, found = new Set()) {
    for (const imported of pieces[name].imports) {
      if (!found.has(imported) && !modules.has(imported)) inOrder(imported, found)
    }
    return found.add(name)
  }

  const requireFrom = (id) => modules.get(path.basename(id))?.exports ?? require(id)

  function run(name) {
    const filename = path.join(__dirname, name)
    const module = { exports: {} }
    modules.set(name, module)
    const cachedData = readCompiled(pieces[name].compiled)
    const script = new vm.Script(fs.readFileSync(filename, 'latin1'), { filename, cachedData })
    scripts.set(name, script)
    script.runInThisContext()(requireFrom, module, module.exports, __dirname, filename, load, asModule, importPackage)
  }

  return { load, scripts }
}

/** Without one, or with one of another version of Node, the text is compiled. */
function readCompiled(name) {
  try {
    return fs.readFileSync(path.join(__dirname, name))
  } catch {
    return undefined
  }
}

/** What a package in the older module format exports, as an import sees it. */
const asModule = (exports) =>
  exports.__esModule ? exports : Object.create(exports, { default: { value: exports, enumerable: true } })

/** Code with a kept form can't import by itself. */
const importPackage = (name) => import(name)
