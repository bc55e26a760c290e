import path from 'node:path'
import { ComputerDriverError } from './types'
import type { ProcessSnapshot } from './windows/types'

const KEPT_MS = 5_000
const UNKNOWN =
  "It can not be told which windows are Marnu's own, so no window is used. The list of running programs does not work on this computer."

interface OwnWindowsOptions {
  /** The profiles of the browsers that are ours, and folders of such profiles. */
  readonly profiles: () => readonly string[]
  readonly readProcesses: () => Promise<ProcessSnapshot>
  readonly now?: () => number
}

interface Kept {
  readonly own: ReadonlySet<number>
  readonly known: ProcessSnapshot['processes']
  readonly until: number
}

/** Answers the processes with windows of ours. `asked`: those about which it has to be certain. */
export type ReadOwnPids = (asked?: readonly unknown[]) => Promise<ReadonlySet<number>>

/**
 * Tells which processes show our own windows. There the user allows what agents may do, reads all sessions, and types what
 * no agent may know: one that reaches them could answer its own questions.
 */
export function createOwnWindows({ profiles, readProcesses, now = Date.now }: OwnWindowsOptions): ReadOwnPids {
  let latest: Promise<Kept> | undefined

  async function read(): Promise<Kept> {
    const flags = profiles().map((profile) => `--user-data-dir=${path.resolve(profile)}`)
    const { available, processes } = await readProcesses()
    if (!available) throw new ComputerDriverError(UNKNOWN, 'OWN_WINDOW')
    const own = [...processes.values()].filter(({ command = '' }) => flags.some((flag) => names(command, flag)))
    return { own: new Set([process.pid, ...own.map(({ pid }) => pid)]), known: processes, until: now() + KEPT_MS }
  }

  return async (asked = []) => {
    const kept = await latest?.catch(() => undefined) // it is read anew
    const isEnough = kept && now() < kept.until && asked.every((pid) => kept.known.has(Number(pid)))
    if (isEnough) return kept.own
    latest = read()
    return (await latest).own
  }
}

/** Not a longer name that begins like it. */
function names(command: string, flag: string): boolean {
  const at = command.indexOf(flag)
  return at >= 0 && !/[\w.-]/.test(command[at + flag.length] ?? '')
}
