import fs from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

/**
 * Waits until nothing runs any more that was started with this home folder, or with one that begins like it: browsers
 * and agents go on writing for a moment after the app has ended. What doesn't end by itself is ended.
 */
export async function endLeftovers(home: string, limitMs = 10_000): Promise<void> {
  if (process.platform !== 'linux') return
  const deadline = Date.now() + limitMs
  for (let left = processesOf(home); left.length; left = processesOf(home)) {
    if (Date.now() > deadline) for (const pid of left) endNow(pid)
    await wait(50)
  }
}

function processesOf(home: string): number[] {
  const wanted = `\0HOME=${home}`
  return fs
    .readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && `\0${readQuietly(`/proc/${name}/environ`)}`.includes(wanted))
    .map(Number)
}

/** A process that ended meanwhile, or belongs to somebody else, has nothing to read. */
function readQuietly(file: string): string {
  try {
    return fs.readFileSync(file, 'latin1')
  } catch {
    return ''
  }
}

function endNow(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}
