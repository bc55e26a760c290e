// npm run build: host, workers and bridge script with esbuild, the pages with Vite, all into dist/.
import fs from 'node:fs'
import path from 'node:path'
import { build as bundle } from 'esbuild'
import { build as buildPages } from 'vite'
import { forNode } from './lib/bundle.mjs'
import { root } from './lib/run.mjs'

const node = { ...forNode, absWorkingDir: root }
const workers = fs.readdirSync(path.join(root, 'src/workers')).filter((name) => /^[^.]+\.ts$/.test(name))
const migrations = path.join(root, 'dist/migrations')

fs.rmSync(migrations, { recursive: true, force: true })
fs.cpSync(path.join(root, 'src/main/localDb/migrations'), migrations, { recursive: true })
/** Pieces of earlier builds have other names and would pile up. A running app may still read the current ones. */
async function bundleInto(outdir, options) {
  const { metafile } = await bundle({ ...node, ...options, outdir, metafile: true })
  for (const name of fs.readdirSync(path.join(root, outdir))) {
    if (!metafile.outputs[`${outdir}/${name}`]) fs.rmSync(path.join(root, outdir, name), { recursive: true })
  }
}

await Promise.all([
  bundleInto('dist/main', {
    splitting: true,
    entryPoints: { start: 'src/main/start.ts', findBrowser: 'src/shell/findBrowser.ts' },
  }),
  bundleInto('dist/workers', { entryPoints: workers.map((name) => `src/workers/${name}`) }),
  bundle({
    absWorkingDir: root,
    bundle: true,
    platform: 'browser',
    format: 'iife',
    minify: true,
    target: 'chrome120',
    logLevel: 'warning',
    entryPoints: { bridge: 'src/bridge/main.ts' },
    outdir: 'dist/bridge',
  }),
  buildPages({ configFile: path.join(root, 'src/pages/vite.config.ts'), logLevel: 'warn' }),
])
