// npm run build: host, workers and bridge script with esbuild, the pages with Vite, all into dist/.
import fs from 'node:fs'
import path from 'node:path'
import { root } from './lib/run.mjs'

const [{ build: bundle }, { build: buildPages }] = await Promise.all([import('esbuild'), import('vite')])

const entries = (folder) =>
  fs.existsSync(path.join(root, folder))
    ? fs.readdirSync(path.join(root, folder)).filter((name) => /\.ts$/.test(name) && !/\.(test|d)\.ts$/.test(name))
    : []

const common = { absWorkingDir: root, bundle: true, sourcemap: true, logLevel: 'warning', legalComments: 'none' }
// Packages of the workspace are part of the bundle; installed ones are loaded from node_modules.
const installed = {
  name: 'installed-packages',
  setup(build) {
    build.onResolve({ filter: /^[^./]/ }, ({ path: name, kind }) =>
      kind === 'entry-point' || name.startsWith('@marnu/') ? undefined : { path: name, external: true },
    )
  },
}

await Promise.all([
  bundle({
    ...common,
    platform: 'node',
    format: 'esm',
    target: 'node20.19',
    splitting: true,
    plugins: [installed],
    entryPoints: { start: 'src/main/start.ts' },
    outdir: 'dist/main',
  }),
  bundle({
    ...common,
    platform: 'node',
    format: 'esm',
    target: 'node20.19',
    plugins: [installed],
    entryPoints: entries('src/workers').map((name) => `src/workers/${name}`),
    outdir: 'dist/workers',
  }),
  bundle({
    ...common,
    platform: 'browser',
    format: 'iife',
    sourcemap: false,
    minify: true,
    target: 'chrome120',
    entryPoints: { bridge: 'src/bridge/main.ts' },
    outdir: 'dist/bridge',
  }),
  buildPages({ configFile: path.join(root, 'src/pages/vite.config.ts'), logLevel: 'warn' }),
])
