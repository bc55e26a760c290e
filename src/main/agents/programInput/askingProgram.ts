import fs from 'node:fs/promises'
import { askProgram } from '../../foundation/shortPrograms'

const LIMIT_MS = 3000
const MAX_OUTPUT_BYTES = 262_144

interface ProcessFacts {
  readonly pid: number
  readonly ppid: number
  readonly uid: number
  readonly args: string
}

/** Null for a process that is not there, or can't be looked at. */
async function factsOf(pid: number): Promise<ProcessFacts | null> {
  if (!Number.isSafeInteger(pid) || pid <= 1) return null
  const args = ['-ww', '-o', 'pid=,ppid=,uid=,args=', '-p', String(pid)]
  const { stdout, failure } = await askProgram.call({
    ...{ file: '/bin/ps', args, env: { LC_ALL: 'C' } },
    ...{ timeoutMs: LIMIT_MS, maxOutputBytes: MAX_OUTPUT_BYTES },
  })
  const [, found, ppid, uid, line = ''] = /^(\d+) +(\d+) +(\d+) +(.+)$/s.exec(stdout.trim()) ?? []
  return !failure && Number(found) === pid ? { pid, ppid: Number(ppid), uid: Number(uid), args: line } : null
}

/** The path of its program. */
async function executableOf(pid: number): Promise<string | null> {
  if (!Number.isSafeInteger(pid) || pid <= 1) return null
  if (process.platform === 'linux') return fs.readlink(`/proc/${pid}/exe`).catch(() => null) // another user's
  const { stdout } = await askProgram.call({
    file: '/usr/sbin/lsof',
    args: ['-n', '-P', '-a', '-p', String(pid), '-d', 'txt', '-Fn'],
    ...{ timeoutMs: LIMIT_MS, maxOutputBytes: MAX_OUTPUT_BYTES },
  })
  return /^n(\/.*)$/m.exec(stdout)?.[1] ?? null
}

/**
 * The command line of the program for which `helper` asks. Any program could claim to be another one: so the helper itself
 * has to be one that was made for this socket.
 */
export async function findAskingProgram(helper: number, socketPath: string): Promise<string | null> {
  const [own, executable] = await Promise.all([factsOf(helper), executableOf(helper)])
  if (!own?.args.includes(socketPath) || !executable?.endsWith('/curl')) return null
  return (await factsOf(own.ppid))?.args ?? null
}
