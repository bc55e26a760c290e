import { inferWindowIdentity, type RootCache } from './identity'
import type { ListedWindow, ProcessRecord, ProcessSnapshot } from './types'

/** Tells of each window which program it belongs to. */
export async function enrichWindows(
  windows: readonly ListedWindow[],
  { processes }: ProcessSnapshot,
  workingDirOf: (pid: number) => Promise<string | undefined>,
): Promise<readonly ListedWindow[]> {
  const roots: RootCache = new Map()
  const known = new Map<number, Promise<ProcessRecord | undefined>>()
  const readProcess = async (pid: number) => {
    const found = processes.get(pid)
    const cwd = found && (await workingDirOf(pid))
    return found && { ...found, ...(cwd && { cwd }) }
  }
  return Promise.all(
    windows.map(async (window) => {
      const pid = Number(window.pid)
      if (!known.has(pid)) known.set(pid, readProcess(pid))
      const process = await known.get(pid)
      const identity = await inferWindowIdentity(window, process, roots)
      return { ...window, ...(process && { process }), identity }
    }),
  )
}
