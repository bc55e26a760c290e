import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { errorText } from '../../foundation/errorCode'
import { askProgram } from '../../foundation/shortPrograms'

export const VERSION_LIMIT_MS = 15_000

/** Sorts versions, the oldest first. */
export function byVersion(a: string, b: string): number {
  const [left = [], right = []] = [a, b].map((version) => version.match(/\d+/g)?.map(Number))
  const place = left.findIndex((part, index) => part !== right[index])
  return place < 0 ? left.length - right.length : (left[place] ?? 0) - (right[place] ?? -1)
}

/** How a program is started: a script runs on the Node that was fetched with it, or else on the app's own. */
export function launchOf(binaryPath: string): { readonly command: string; readonly args: readonly string[] } {
  if (!/\.[cm]?js$/.test(binaryPath)) return { command: binaryPath, args: [] }
  const modules = /^.*node_modules(?=[\\/])/.exec(binaryPath)?.[0] ?? ''
  const { platform, arch, execPath } = process
  const own = path.join(modules, `node-${platform}-${arch}`, 'bin', platform === 'win32' ? 'node.exe' : 'node')
  return { command: modules && fs.existsSync(own) ? own : execPath, args: [binaryPath] }
}

export interface ProbeOptions {
  readonly env: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
  readonly limitMs?: number
}

/** This says nothing about the program: the computer may just be busy. */
export class VersionTimeoutError extends Error {}

/** Asks a program for its version; rejects when it gives none. Some answer on the stream for errors. */
export async function probeVersion(binaryPath: string, options: ProbeOptions): Promise<string> {
  const { command, args } = launchOf(binaryPath)
  const output = await run(command, [...args, '--version'], options)
  const version = readVersion(output)
  if (!version) throw new Error(`no version in the answer: ${output.trim().slice(0, 200)}`)
  return version
}

const readVersion = (text: string) => /(?<!\d)\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?/.exec(text)?.[0]

/** Everything that a short command prints; rejects when it fails. */
async function run(command: string, args: readonly string[], options: ProbeOptions): Promise<string> {
  const { env, signal, limitMs: timeout = VERSION_LIMIT_MS } = options
  // One that can be called off has to end then, and is started here.
  if (!signal) {
    const { stdout, stderr, failure } = await askProgram.call({ file: command, args, env, timeoutMs: timeout })
    if (failure) throw new Error(failure.text)
    return stdout + stderr
  }
  return new Promise((resolve, reject) => {
    const child = execFile(command, args, { env, signal, timeout, windowsHide: true }, (error, output, errors) => {
      if (signal.aborted) reject(new Error('probe cancelled'))
      // Some then end as if nothing were wrong, pi for one.
      else if (child.killed) reject(new VersionTimeoutError('the program did not tell its version in time'))
      else if (error) reject(new Error(errorText(error)))
      else resolve(output + errors)
    })
  })
}
