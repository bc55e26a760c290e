// npm run bench [name …]: the figures against bare baselines, as a table and as JSON lines.
import fs from 'node:fs'
import path from 'node:path'
import { forNode } from './lib/bundle.mjs'
import { withDisplay } from './lib/display.mjs'
import { build, fail, installDebianPackages, installPackages, requireBrowser, requireNode } from './lib/prepare.mjs'
import { root, run } from './lib/run.mjs'

// Awaited one after the other: the import of esbuild further down works only once the packages are
// there.
requireNode()
await installPackages()
await build()
await requireBrowser()

const asked = process.argv.slice(2)
/**
 * A part of a name is enough, and several parts add up. Without any, all benches run.
 */
const benches = fs
  .readdirSync(path.join(root, 'bench'))
  .filter((name) => name.endsWith('.bench.ts') && (!asked.length || asked.some((part) => name.includes(part))))
const { build: bundle } = await import('esbuild') // there only after the packages are
const outdir = path.join(root, 'dist/bench')
const figures = []

await withDisplay(
  async (env) => {
    // One bench at a time, so that none takes computing time from another while it measures.
    for (const name of benches) {
      await bundle({ ...forNode, absWorkingDir: root, entryPoints: [`bench/${name}`], outdir })
      process.stderr.write(`${name} …\n`)
      const { code, output } = await run(
        process.execPath,
        ['--expose-gc', path.join(outdir, name.replace('.ts', '.js'))],
        {
          env,
        },
      )
      // Benches may print other lines too; only those that begin like this are figures. A bench
      // that fails or gives none has its whole output shown, and the next one still runs.
      const lines = output.split('\n').filter((line) => line.startsWith('{"name"'))
      if (code !== 0 || !lines.length) process.stderr.write(output)
      figures.push(...lines.map((line) => JSON.parse(line)))
    }
  },
  { fail, installDebianPackages },
)

/**
 * Rounds to three decimals, 1.23456 to 1.235, and turns a missing value into an empty text,
 * because the widths below need strings.
 */
const cell = (value) => (typeof value === 'number' ? String(Math.round(value * 1000) / 1000) : (value ?? ''))
const rows = [
  ['figure', 'value', 'baseline', 'ratio', 'limit', ''],
  ...figures.map((figure) => [
    figure.name,
    figure.value,
    figure.baseline,
    figure.ratio,
    figure.limit,
    figure.ok ? 'ok' : 'MISSED',
  ]),
].map((row) => row.map(cell))
const widths = rows[0].map((_, column) => Math.max(...rows.map((row) => row[column].length)))
for (const row of rows) process.stdout.write(`${row.map((text, column) => text.padEnd(widths[column])).join('  ')}\n`)
// These lines keep the full numbers; only the table is rounded.
for (const figure of figures) process.stdout.write(`${JSON.stringify(figure)}\n`)
