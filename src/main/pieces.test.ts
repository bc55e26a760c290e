/*
 * Builds a tiny program of two pieces in a folder of its own, compiles it with the build's script
 * and starts it in a new Node process through the loader. The start has to give the right result
 * and also to have used the kept compiled forms.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { makeTestDir } from './foundation/testProcesses'

it('takes what the build has compiled, also while the collections are short', () => {
  const folder = makeTestDir()
  onTestFinished(() => fs.rmSync(folder, { recursive: true }))
  const write = (name: string, text: string) => fs.writeFileSync(path.join(folder, name), text)
  // Compiling and starting use the same Node as the test, because a compiled form is refused by an
  // engine of another version.
  const runNode = (...args: string[]) => execFileSync(process.execPath, args, { cwd: folder, encoding: 'utf8' })
  const list = JSON.stringify({
    'entry.js': { imports: ['part.js'], modules: ['node:os'], compiled: 'entry.kept' },
    'part.js': { imports: [], modules: [], compiled: 'part.kept' },
  })
  // The loader looks for pieces beside itself, so it has to lie in the same folder as they do.
  fs.copyFileSync('src/main/pieces.cjs', path.join(folder, 'pieces.js'))
  // Of all that the loader hands over, these wrappers name just the first two arguments.
  // './part.js' is found by its base name among the loaded pieces, while 'node:os' goes on to
  // Node's own require.
  write('entry.js', `(function(require,module){module.exports=require('./part.js')+typeof require('node:os').EOL})\n`)
  write('part.js', `(function(require,module){module.exports='a '})\n`)
  write('list.json', list)
  runNode(path.resolve('scripts/lib/compilePieces.cjs'), folder, 'list.json')

  const start = `
    const { load, scripts, withShortCollections } = require('./pieces.js')(${list})
    withShortCollections(async () => {
      const entry = await load('entry.js')
      console.log(JSON.stringify([entry, ...[...scripts.values()].map((script) => script.cachedDataRejected)]))
    })`
  // 'a ' from the part and 'string' from the entry make the first value. The two others are false
  // only when a compiled form was given and accepted: a refused one gives true, and a missing one
  // gives undefined, which JSON turns into null.
  expect(JSON.parse(runNode('--eval', start))).toEqual(['a string', false, false])
})
