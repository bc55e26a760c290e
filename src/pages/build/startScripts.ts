import { transform } from 'esbuild'
import type { Plugin, Rolldown } from 'vite'

type Bundle = Rolldown.OutputBundle
type Chunk = Rolldown.OutputChunk

/**
 * A browser keeps the compiled code of classic scripts from one start to the next, but not that of modules. So what the
 * first views need comes as classic scripts: each adds a piece to a list, and the runner starts the first piece. All
 * else stays modules. One that imports from a piece finds a module of that name, which hands on the piece's exports.
 */
export function startScripts(views: string): Plugin {
  return {
    name: 'start-scripts',
    enforce: 'post',
    generateBundle: {
      order: 'post',
      async handler(_options, bundle) {
        const chunks = Object.values(bundle).filter((output) => output.type === 'chunk')
        const entry = chunks.find(({ isEntry }) => isEntry)
        const viewsEntry = chunks.find(({ name }) => name === views)
        const page = bundle['index.html']
        if (!entry || !viewsEntry || page?.type !== 'asset') throw new Error('the pages have another shape')

        const first = withImports(bundle, entry)
        const later = withImports(bundle, viewsEntry).filter((chunk) => !first.includes(chunk))
        const emit = async (chunk: Chunk) => {
          const source = (await pieceOf(chunk)).replace(
            `import(${JSON.stringify(nameOf(viewsEntry))})`,
            `marnuPiece(${JSON.stringify(nameOf(viewsEntry))})`,
          )
          chunk.code = moduleOf(chunk)
          const name = `${chunk.name}.js`
          return this.getFileName(this.emitFile({ type: 'asset', name, source }))
        }
        const runner = this.emitFile({ type: 'asset', name: 'runner.js', source: runnerOf(nameOf(entry)) })
        const scripts = [
          ...(await Promise.all(first.map(emit))),
          this.getFileName(runner),
          ...(await Promise.all(later.map(emit))),
        ]
        page.source = String(page.source)
          .replace(/\s*<(script type="module"|link rel="modulepreload")[^>]*>(<\/script>)?/g, '')
          .replace(
            '</head>',
            `${scripts.map((name) => `  <script defer src="/${name}"></script>\n`).join('')}  </head>`,
          )
      },
    },
  }
}

/** A chunk and all that it imports, in the order in which they run. */
function withImports(bundle: Bundle, chunk: Chunk, found = new Set<Chunk>()): Chunk[] {
  for (const name of chunk.imports) {
    const imported = bundle[name]
    if (imported?.type === 'chunk' && !found.has(imported)) withImports(bundle, imported, found)
  }
  return [...found.add(chunk)]
}

const nameOf = ({ fileName }: Chunk) => fileName.replace(/^.*\//, './')

async function pieceOf(chunk: Chunk): Promise<string> {
  const { code } = await transform(chunk.code, {
    format: 'cjs',
    target: 'chrome120',
    minify: true,
    charset: 'utf8',
    define: { 'import.meta.url': 'location.href' },
  })
  const imports = chunk.imports.map((name) => `./${name.replace(/^.*\//, '')}`)
  // The brackets around the function tell the browser to compile it at once.
  return `(self.marnuPieces??={})[${JSON.stringify(nameOf(chunk))}]=[${JSON.stringify(imports)},(function(require,module,exports){${code}})]`
}

function moduleOf(chunk: Chunk): string {
  const names = chunk.exports.map((name, index) => [`e${index}`, name] as const)
  const take = names.map(([local, name]) => `${JSON.stringify(name)}:${local}`)
  const give = names.map(([local, name]) => `${local} as ${name}`)
  return `const{${take}}=await marnuPiece(${JSON.stringify(nameOf(chunk))});export{${give}}`
}

const runnerOf = (entry: string) => `(${runPieces})(${JSON.stringify(entry)})`

type Piece = [
  imports: readonly string[],
  code: (require: (from: string) => unknown, module: { exports: object }, exports: object) => void,
  module?: { exports: object },
]

/** Runs in the page, once the pieces of the entry are there. */
function runPieces(entry: string): void {
  const scope = globalThis as unknown as Record<'marnuPieces', Record<string, Piece>> &
    Record<'marnuPiece', typeof take>
  const pieces = scope.marnuPieces

  function run(name: string): object {
    const piece = pieces[name]
    if (!piece) throw new Error(`a part of the page is missing: ${name}`)
    if (!piece[2]) {
      const module = { exports: {} }
      piece[2] = module
      for (const imported of piece[0]) run(imported)
      piece[1](run, module, module.exports)
    }
    return piece[2].exports
  }

  /** For what comes later: its script may still be on its way, and the page answers between its pieces. */
  async function take(name: string): Promise<object> {
    if (!pieces[name] && document.readyState !== 'complete') {
      await new Promise((resolve) => addEventListener('load', resolve, { once: true }))
    }
    for (const imported of pieces[name]?.[0] ?? []) {
      if (pieces[imported]?.[2]) continue
      run(imported)
      await new Promise((resolve) => setTimeout(resolve))
    }
    return run(name)
  }

  scope.marnuPiece = take
  run(entry)
}
