/*
 * Asks the system about one process id at a time: ps tells its parent, user and arguments, and the
 * /proc link on Linux or lsof elsewhere tells its executable. Ids that aren't whole numbers above
 * 1 get null before anything is started.
 */
import { readlink } from 'node:fs/promises'
import { readOutput } from '@marnu/host-files/runProgram'

interface ProcessFacts {
  readonly pid: number
  readonly ppid: number
  readonly uid: number
  readonly args: string
}

/** Tells what process an id belongs to. What the system doesn't tell is null. */
export interface ProcessProbe {
  facts(pid: number): Promise<ProcessFacts | null>
  executable(pid: number): Promise<string | null>
}

export function createSystemProcessProbe(platform: NodeJS.Platform = process.platform): ProcessProbe {
  return {
    async facts(pid) {
      if (!isProbed(pid)) return null
      const output = await run('/bin/ps', ['-ww', '-o', 'pid=,ppid=,uid=,args=', '-p', String(pid)])
      const match = /^(\d+)\s+(\d+)\s+(\d+)\s+([\s\S]*)$/.exec(output.trim())
      if (!match || Number(match[1]) !== pid) return null
      return { pid, ppid: Number(match[2]), uid: Number(match[3]), args: match[4] ?? '' }
    },
    async executable(pid) {
      if (!isProbed(pid)) return null
      if (platform === 'linux') return readlink(`/proc/${pid}/exe`).catch(() => null)
      // Without -a, lsof would list what matches either selection, not both.
      const output = await run('/usr/sbin/lsof', ['-n', '-P', '-a', '-p', String(pid), '-d', 'txt', '-Fn'])
      // Of lines such as p42, ftxt and n/usr/bin/node, the last gives /usr/bin/node.
      return /^n(\/.*)$/m.exec(output)?.[1] ?? null
    },
  }
}

const isProbed = (pid: number) => Number.isInteger(pid) && pid > 1

const run = (file: string, args: readonly string[]) => readOutput(file, args, { timeout: 3000, maxBuffer: 262_144 })
