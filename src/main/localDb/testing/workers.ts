import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { build } from 'esbuild'

// Tests and measurements run from the project's root; a bundle of this file lies elsewhere.
const root = process.cwd()

export const migrationsDir = path.join(root, 'src/main/localDb/migrations')

/** Builds scripts from the sources of today, so that a test needs no earlier build. The caller removes the folder. */
export async function buildWorkers(...more: string[]): Promise<string> {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-workers-'))
  // Installed packages are found from here as they are from the real scripts.
  fs.symlinkSync(path.join(root, 'node_modules'), path.join(directory, 'node_modules'))
  fs.writeFileSync(path.join(directory, 'package.json'), '{"type":"module"}')
  await build({
    absWorkingDir: root,
    entryPoints: ['src/workers/database.ts', 'src/workers/databaseStartup.ts', ...more],
    entryNames: '[name]',
    outdir: directory,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20.19',
    logLevel: 'error',
    plugins: [
      {
        name: 'installed-packages',
        setup(context) {
          context.onResolve({ filter: /^[^./]/ }, ({ path: name, kind }) =>
            kind === 'entry-point' || name.startsWith('@marnu/') ? undefined : { path: name, external: true },
          )
        },
      },
    ],
  })
  return directory
}

/**
 * Lets a test end the database worker in the middle of its work: before the next named transaction runs, or when it has
 * run and only the answer is missing.
 */
export function makeWorkerBreakable(workersDir: string): (when: 'before' | 'after') => void {
  const inDir = (name: string) => path.join(workersDir, name)
  fs.renameSync(inDir('database.js'), inDir('soundDatabase.js'))
  fs.writeFileSync(inDir('database.js'), "import './breaker.js'\nimport './soundDatabase.js'\n")
  fs.writeFileSync(
    inDir('breaker.js'),
    `import fs from 'node:fs'
    import { parentPort } from 'node:worker_threads'
    const order = ${JSON.stringify(inDir('end-worker'))}
    const endWhenOrdered = (when) => {
      if (!fs.existsSync(order) || fs.readFileSync(order, 'utf8') !== when) return
      fs.rmSync(order)
      process.exit(1)
    }
    let op
    parentPort.on('message', (request) => {
      op = request.op
      if (op === 'tx') endWhenOrdered('before')
    })
    const post = parentPort.postMessage.bind(parentPort)
    parentPort.postMessage = (message) => {
      if (op === 'tx' && 'result' in message) endWhenOrdered('after')
      post(message)
    }`,
  )
  return (when) => fs.writeFileSync(inDir('end-worker'), when)
}
