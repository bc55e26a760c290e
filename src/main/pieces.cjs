'use strict'
// Loads the host's code in pieces. Their compiled form was kept at the build, which Node doesn't do for modules: without
// it the host would compile for longer than it does anything else at its start.
const fs = require('node:fs')
const path = require('node:path')
const v8 = require('node:v8')
const vm = require('node:vm')

const nextTurn = () => new Promise(setImmediate)

/**
 * @param {Record<string, { imports: string[], modules: string[], compiled: string }>} pieces By name: the pieces and the
 * other modules that it imports, and the file of its compiled form.
 */
module.exports = function createLoader(pieces) {
  const modules = new Map()
  const scripts = new Map()
  const known = new Set()

  /** Before each piece, and each module of Node's or a package's, the host answers what has come in meanwhile. */
  async function load(name) {
    await nextTurn() // whoever asks for it has work of this turn to end
    for (const piece of inOrder(name)) {
      if (modules.has(piece)) continue
      for (const id of pieces[piece].modules) {
        if (known.has(id)) continue
        known.add(id)
        require(id)
        await nextTurn()
      }
      if (!modules.has(piece)) run(piece)
      await nextTurn() // and who has asked for it has work to begin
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
    const text = fs.readFileSync(filename, 'latin1')
    const script = withUsualFlags(() => new vm.Script(text, { filename, cachedData }))
    scripts.set(name, script)
    script.runInThisContext()(requireFrom, module, module.exports, __dirname, filename, load, asModule, importPackage)
  }

  return { load, scripts, withShortCollections }
}

let hasShortCollections = false
const USUAL_GROWTH = 2
const growNewSpaceBy = (factor) => v8.setFlagsFromString(`--semi-space-growth-factor=${factor}`)

/**
 * Nearly everything that a start makes is there to stay. What is new gets copied when the engine looks for garbage, and it
 * lets more and more gather until then, so that the host would answer nobody for longer each time. Until the start has
 * ended it looks more often instead.
 */
async function withShortCollections(start) {
  hasShortCollections = true
  growNewSpaceBy(1)
  try {
    await start()
  } finally {
    hasShortCollections = false
    growNewSpaceBy(USUAL_GROWTH)
  }
}

/** The engine takes a compiled form only with the flags that it was made with, and else compiles the text. */
function withUsualFlags(compile) {
  if (!hasShortCollections) return compile()
  growNewSpaceBy(USUAL_GROWTH)
  try {
    return compile()
  } finally {
    growNewSpaceBy(1)
  }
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
