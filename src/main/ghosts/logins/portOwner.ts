import { askProgram } from '../../foundation/shortPrograms'

const LIMIT = { timeoutMs: 3000, maxOutputBytes: 256 * 1024 }

/** The name of the program that keeps this computer's port from us; null where nobody can tell. */
export async function findPortOwner(
  port: number,
  platform: NodeJS.Platform = process.platform,
): Promise<string | null> {
  if (platform === 'win32') {
    const { stdout } = await askProgram.call({ file: 'netstat', args: ['-ano', '-p', 'TCP'], ...LIMIT })
    const pid = pidOfListener(stdout, port)
    if (!pid) return null
    const args = ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']
    const { stdout: tasks } = await askProgram.call({ file: 'tasklist', args, ...LIMIT })
    return /^"([^"]+)"/.exec(tasks.trimStart())?.[1] ?? null
  }
  const args = ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-Fcn']
  const { stdout } = await askProgram.call({ file: 'lsof', args, ...LIMIT })
  return listenerName(stdout)
}

/** Listeners at addresses of other networks are in nobody's way. */
const BLOCKING = /^(?:\*|0\.0\.0\.0|127\.0\.0\.1|\[::\]|\[::1\]|localhost):\d+$/

/** `lsof` names each program in a line with "c", and its addresses in lines with "n" below. */
export function listenerName(output: string): string | null {
  let name: string | null = null
  for (const line of output.split('\n')) {
    if (line.startsWith('c')) name = line.slice(1)
    if (line.startsWith('n') && BLOCKING.test(line.slice(1))) return name
  }
  return null
}

export function pidOfListener(output: string, port: number): string | undefined {
  for (const line of output.split('\n')) {
    const [protocol, local = '', , state, pid] = line.trim().split(/\s+/)
    const isOurs = protocol?.toUpperCase() === 'TCP' && state?.toUpperCase() === 'LISTENING'
    if (isOurs && local.endsWith(`:${port}`) && BLOCKING.test(local)) return pid
  }
  return undefined
}
