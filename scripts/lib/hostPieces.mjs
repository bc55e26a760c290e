import crypto from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { build, transform } from 'esbuild'
import { forNode } from './bundle.mjs'
import { root, run } from './run.mjs'

const ENTRY = 'src/main/start.ts'

/**
 * Builds the host into pieces that src/main/pieces.cjs loads, and keeps their compiled form beside them. Answers the names
 * of all files.
 */
export async function buildHostPieces(outdir) {
  const { outputFiles, metafile } = await build({
    ...forNode,
    absWorkingDir: root,
    banner: {},
    splitting: true,
    entryNames: '[name]-[hash]',
    sourcemap: 'inline',
    write: false,
    metafile: true,
    entryPoints: [ENTRY],
    outdir,
  })
  const outputs = new Map(Object.entries(metafile.outputs).map(([file, output]) => [path.basename(file), output]))
  const importsOf = (name) => {
    const found = outputs.get(name).imports.filter(({ kind }) => kind === 'import-statement')
    return {
      imports: found.filter(({ external }) => !external).map((imported) => path.basename(imported.path)),
      modules: [...new Set(found.filter(({ external }) => external).map((imported) => imported.path))],
    }
  }

  const folder = path.join(root, outdir)
  // An app that starts or runs meanwhile never finds half a file.
  const write = (name, text) => {
    const unfinished = path.join(folder, `.${process.pid}-${name}`)
    fs.writeFileSync(unfinished, text)
    fs.renameSync(unfinished, path.join(folder, name))
  }
  fs.mkdirSync(folder, { recursive: true })
  const pieces = await Promise.all(
    outputFiles.map(async ({ path: file, text }) => {
      const name = path.basename(file)
      const { code, map } = await toPiece(name, text)
      write(name, code)
      write(`${name}.map`, map)
      // Node looks at nothing but the length of a text to tell whether a compiled form belongs to it.
      const hash = crypto.createHash('sha256').update(process.version).update(code).digest('hex').slice(0, 16)
      return [name, { ...importsOf(name), compiled: `${name}.${hash}` }]
    }),
  )
  const [entry] = [...outputs].find(([, { entryPoint }]) => entryPoint === ENTRY)
  const list = JSON.stringify(Object.fromEntries(pieces))
  write('package.json', '{ "type": "commonjs" }\n')
  write('pieces.js', fs.readFileSync(path.join(root, 'src/main/pieces.cjs')))
  // The list would be too long for an argument one day.
  const listFile = `.${process.pid}-pieces.json`
  write(listFile, list)
  const compile = [path.join(root, 'scripts/lib/compilePieces.cjs'), folder, listFile]
  const { code, output } = await run(process.execPath, compile)
  fs.rmSync(path.join(folder, listFile), { force: true })
  if (code !== 0) throw new Error(output)
  // Last, since from here on the new build is the one that starts.
  const begin = `host.load('${entry}').then(({ start }) => host.withShortCollections(start))`
  write('start.js', `const host = require('./pieces.js')(${list})\n${begin}\n`)
  const names = pieces.flatMap(([name, { compiled }]) => [name, `${name}.map`, compiled])
  return ['package.json', 'pieces.js', 'start.js', ...names]
}

async function toPiece(name, text) {
  const { code, map } = await transform(text, {
    format: 'cjs',
    platform: 'node',
    target: forNode.target,
    sourcemap: 'external',
    sourcesContent: false,
    minifyWhitespace: true,
    sourcefile: name,
    define: { 'import.meta.dirname': '__dirname', 'import.meta.url': '__filename' },
  })
  const piece = code
    .replace(/\bimport\("\.\/([\w-]+\.js)"\)/g, '__loadPiece("$1")')
    .replace(/\bimport\(/g, 'importPackage(')
    // The bundler's own way copies each package for each piece.
    .replace(/\b__toESM\(require\(("[^"]+")\)\)/g, 'asModule(require($1))')
    // A text of ASCII alone is read fastest. The bundler leaves the other letters in regular expressions.
    .replace(/[^\0-\x7f]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`)
  // The code begins on the first line, as its map has it.
  return {
    code: `(function(require,module,exports,__dirname,__filename,__loadPiece,asModule,importPackage){${piece}\n})\n`,
    map,
  }
}
