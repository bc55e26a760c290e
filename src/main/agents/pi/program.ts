import fs from 'node:fs'
import path from 'node:path'
import type { PiProgram } from './rpc/localTransport'

const MODULES = 'node_modules'

/** pi is a script that needs a newer Node than the app may run on. Where we fetched it, one lies beside it. */
export function programOf(binaryPath: string, { platform, arch, execPath } = process): PiProgram {
  if (!/\.[cm]?js$/.test(binaryPath)) return { command: binaryPath, args: [] }
  const modules = binaryPath.slice(0, binaryPath.lastIndexOf(MODULES) + MODULES.length)
  const [system, name] = platform === 'win32' ? ['win', 'node.exe'] : [platform, 'node']
  const own = path.join(modules, `node-${system}-${arch}`, 'bin', name)
  return { command: fs.existsSync(own) ? own : execPath, args: [binaryPath] }
}
