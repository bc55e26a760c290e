import fs from 'node:fs'
import type { ProcessRow } from './usageRows'

/** Linux counts in hundredths of a second, whatever the machine. */
const TICK_MS = 10

/** How busy each process was since the sample before. */
export function createCpuMeter(now: () => number = () => performance.now(), timeOf = cpuTimeOf) {
  let former = new Map<number, number>()
  let formerAt = 0
  return (rows: readonly ProcessRow[]): ((row: ProcessRow) => number | null) => {
    const at = now()
    const elapsed = at - formerAt
    const last = former
    const times = new Map(
      rows.flatMap((row) => {
        const time = timeOf(row)
        return time === undefined ? [] : [[row.pid, time] as const]
      }),
    )
    former = times
    formerAt = at
    return (row) => {
      const [time, before] = [times.get(row.pid), last.get(row.pid)]
      if (time === undefined) return process.platform === 'linux' ? null : (row.cpuPercent ?? null)
      return before === undefined ? null : Math.max(0, ((time - before) / elapsed) * 100)
    }
  }
}

/** On Linux the list of processes tells only the mean over a whole life. */
function cpuTimeOf({ pid, cpuTimeMs }: ProcessRow): number | undefined {
  if (process.platform !== 'linux') return cpuTimeMs
  try {
    // The name before the last bracket may hold anything.
    const fields = fs.readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)?.split(' ')
    return (Number(fields?.[11]) + Number(fields?.[12])) * TICK_MS
  } catch {
    return undefined // It has ended since.
  }
}
