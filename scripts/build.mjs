// npm run build: host, workers and bridge script with esbuild, the pages with Vite, all into dist/.
import fs from 'node:fs'
import path from 'node:path'
import { build as bundle } from 'esbuild'
import { build as buildPages } from 'vite'
import { forHosts, forNode } from './lib/bundle.mjs'
import { buildHostPieces } from './lib/hostPieces.mjs'
import { root } from './lib/run.mjs'

const node = { ...forNode, absWorkingDir: root }
const workers = fs.readdirSync(path.join(root, 'src/workers')).filter((name) => /^[^.]+\.ts$/.test(name))
const migrations = path.join(root, 'dist/migrations')

fs.rmSync(migrations, { recursive: true, force: true })
// What they do in code is a part of the start-up thread.
fs.cpSync(path.join(root, 'src/main/localDb/migrations'), migrations, {
  recursive: true,
  filter: (source) => !source.endsWith('.ts'),
})
const KEPT_MS = 24 * 60 * 60 * 1000

/** Pieces of earlier builds have other names and would pile up. An app that still runs may load them, so they stay a day. */
function removeOldPieces(folder, isCurrent) {
  for (const name of fs.readdirSync(path.join(root, folder))) {
    const file = path.join(root, folder, name)
    if (!isCurrent(name) && fs.statSync(file).mtimeMs < Date.now() - KEPT_MS) fs.rmSync(file, { recursive: true })
  }
}

async function bundleInto(outdir, options) {
  const { metafile } = await bundle({ ...node, ...options, outdir, metafile: true })
  removeOldPieces(outdir, (name) => metafile.outputs[`${outdir}/${name}`])
}

async function buildHost(outdir) {
  const written = new Set(await buildHostPieces(outdir))
  removeOldPieces(outdir, (name) => written.has(name))
}

async function buildPagesInto(outdir) {
  const { output } = await buildPages({ configFile: path.join(root, 'src/pages/vite.config.ts'), logLevel: 'warn' })
  const current = new Set(output.map(({ fileName }) => fileName))
  removeOldPieces(`${outdir}/assets`, (name) => current.has(`assets/${name}`))
}

await Promise.all([
  buildHost('dist/main'),
  bundleInto('dist/tools', { entryPoints: ['src/shell/findBrowser.ts'] }),
  bundleInto('dist/workers', { entryPoints: workers.map((name) => `src/workers/${name}`) }),
  bundleInto('dist/onHosts', { ...forHosts, entryPoints: ['src/workers/onHosts/agentKeeper.ts'] }),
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
  buildPagesInto('dist/pages'),
]).catch((error) => {
  // The bundler has told its own errors already, with their places.
  if (!error.warnings) process.stderr.write(`${error.message}\n`)
  process.exit(1)
})
