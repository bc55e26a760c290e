import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { build, buildSync } from 'esbuild'
import { dependencies } from '../../../package.json'

/** A directory for one test. */
export function makeTestDir(): string {
  return fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-test-'))
}

/** Turns a piece of TypeScript that may import our modules into a script for processes of its own. */
export function buildTestScript(directory: string, source: string): string {
  const outfile = path.join(directory, 'script.mjs')
  buildSync({
    stdin: { contents: source, resolveDir: import.meta.dirname, loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile,
  })
  return outfile
}

/** Builds workers of the app into a folder from which they can load the installed packages. */
export async function buildTestWorkers(directory: string, ...names: readonly string[]): Promise<void> {
  fs.symlinkSync(path.resolve('node_modules'), path.join(directory, 'node_modules'))
  fs.writeFileSync(path.join(directory, 'package.json'), '{"type":"module"}')
  await build({
    entryPoints: names.map((name) => `src/workers/${name}.ts`),
    outdir: directory,
    bundle: true,
    platform: 'node',
    format: 'esm',
    // Those of the workspace become a part of the worker.
    external: Object.keys(dependencies),
  })
}

export function startScript(script: string, ...args: readonly string[]): ChildProcess {
  return spawn(process.execPath, [script, ...args], { stdio: ['ignore', 'pipe', 'inherit'] })
}

export function untilOutput(child: ChildProcess): Promise<string> {
  return new Promise((resolve) => child.stdout?.once('data', (data) => resolve(String(data))))
}

export function untilExit(child: ChildProcess): Promise<number | null> {
  if (child.exitCode !== null || child.signalCode !== null) return Promise.resolve(child.exitCode)
  return new Promise((resolve) => child.once('exit', resolve))
}
