// npm run build: host, workers and bridge script with esbuild, the pages with Vite, all into dist/.
import fs from 'node:fs'
import path from 'node:path'
import { build as bundle } from 'esbuild'
import { build as buildPages } from 'vite'
import { forHosts, forNode } from './lib/bundle.mjs'
import { buildHostPieces } from './lib/hostPieces.mjs'
import { root, run } from './lib/run.mjs'

const node = { ...forNode, absWorkingDir: root }
const workers = fs.readdirSync(path.join(root, 'src/workers')).filter((name) => /^[^.]+\.ts$/.test(name))
const migrations = path.join(root, 'dist/migrations')

fs.rmSync(migrations, { recursive: true, force: true })
// What they do in code is a part of the start-up thread.
fs.cpSync(path.join(root, 'src/main/localDb/migrations'), migrations, {
  recursive: true,
  filter: (source) => !source.endsWith('.ts'),
})
/** Pieces get other names when they change, so that those of earlier builds would pile up here. */
const PIECE_FOLDERS = ['dist/main', 'dist/tools', 'dist/workers', 'dist/onHosts', 'dist/pages/assets']
/** An app that still runs may load them. */
const KEPT_MS = 24 * 60 * 60 * 1000
/** Another build may be writing them just now. */
const LEAST_KEPT_MS = 10 * 60 * 1000

async function bundleInto(outdir, options) {
  const { metafile } = await bundle({ ...node, ...options, outdir, metafile: true })
  return Object.keys(metafile.outputs)
}

async function buildHost(outdir) {
  return (await buildHostPieces(outdir)).map((name) => `${outdir}/${name}`)
}

async function buildPagesInto(outdir) {
  const { output } = await buildPages({ configFile: path.join(root, 'src/pages/vite.config.ts'), logLevel: 'warn' })
  return output.map(({ fileName }) => `${outdir}/${fileName}`)
}

/** Where nobody can tell, one does. */
async function doesAppRun() {
  try {
    const { code, output } = await run('ps', ['-axww', '-o', 'args='])
    return code !== 0 || output.includes('dist/main/start.js')
  } catch {
    return true
  }
}

/** Answers those that have to stay. */
async function removeOldPieces(current) {
  const removedBefore = Date.now() - ((await doesAppRun()) ? KEPT_MS : LEAST_KEPT_MS)
  const files = PIECE_FOLDERS.flatMap((folder) =>
    fs.readdirSync(path.join(root, folder)).map((name) => `${folder}/${name}`),
  )
  return files.filter((file) => {
    if (current.has(file)) return false
    // Another build may remove it, too.
    const { mtimeMs = 0 } = fs.statSync(path.join(root, file), { throwIfNoEntry: false }) ?? {}
    if (mtimeMs < removedBefore) fs.rmSync(path.join(root, file), { recursive: true, force: true })
    return mtimeMs >= removedBefore
  })
}

const [, ...written] = await Promise.all([
  bundle({
    absWorkingDir: root,
    bundle: true,
    platform: 'browser',
    format: 'iife',
    minify: true,
    target: 'chrome120',
    logLevel: 'warning',
    entryPoints: {
      bridge: 'src/bridge/main.ts',
      ghostPage: 'src/bridge/ghostPage/main.ts',
      linePage: 'src/bridge/linePage/main.ts',
      webPage: 'src/bridge/webPage/main.ts',
      webPageApis: 'src/bridge/webPage/apis.ts',
    },
    outdir: 'dist/bridge',
  }),
  buildHost('dist/main'),
  bundleInto('dist/tools', { entryPoints: ['src/shell/findBrowser.ts'] }),
  bundleInto('dist/workers', { entryPoints: workers.map((name) => `src/workers/${name}`) }),
  bundleInto('dist/onHosts', { ...forHosts, entryPoints: ['src/workers/onHosts/agentKeeper.ts'] }),
  buildPagesInto('dist/pages'),
]).catch((error) => {
  // The bundler has told its own errors already, with their places.
  if (!error.warnings) process.stderr.write(`${error.message}\n`)
  process.exit(1)
})

// A release leaves them out.
fs.writeFileSync(path.join(root, 'dist/.earlier.json'), JSON.stringify(await removeOldPieces(new Set(written.flat()))))
