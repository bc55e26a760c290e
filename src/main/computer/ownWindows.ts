import path from 'node:path'
import type { ProcessSnapshot } from './windows/types'

const KEPT_MS = 5_000

interface OwnWindowsOptions {
  /** The profile of the browser that shows our windows. */
  readonly profileDir: string
  readonly readProcesses: () => Promise<ProcessSnapshot>
  readonly now?: () => number
}

/**
 * Tells which processes show our own windows. There the user allows what agents may do, and reads all sessions: an agent
 * that reaches them could answer its own questions.
 */
export function createOwnWindows({ profileDir, readProcesses, now = Date.now }: OwnWindowsOptions) {
  let kept: { readonly pids: Promise<ReadonlySet<number>>; readonly until: number } | undefined

  async function read(): Promise<ReadonlySet<number>> {
    const { processes } = await readProcesses()
    const flag = `--user-data-dir=${path.resolve(profileDir)}`
    const own = [...processes.values()].filter(({ command }) => {
      const at = command?.indexOf(flag) ?? -1
      return at >= 0 && !/[\w.-]/.test(command?.[at + flag.length] ?? '')
    })
    return new Set([process.pid, ...own.map(({ pid }) => pid)])
  }

  return async (): Promise<ReadonlySet<number>> => {
    if (!kept || now() >= kept.until) kept = { pids: read(), until: now() + KEPT_MS }
    return kept.pids
  }
}
