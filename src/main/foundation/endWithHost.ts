import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { endProcessGroup } from '@marnu/host-files/processes'

/**
 * For a process of the app that runs what others have written. It ends with the one that has started it, also when that
 * was killed and nothing here ever comes to hear of it.
 */
export function endWithHost(
  /** Tells that the way to the host has ended. */
  onCutOff: (end: () => void) => void = (end) => process.on('disconnect', end),
): void {
  onCutOff(() => {
    // With all that it has started itself, where it leads a group.
    process.once('exit', () => endProcessGroup(process.pid, 'SIGKILL'))
    process.exit()
  })
  const script = path.join(import.meta.dirname, 'hostWatch.js')
  new Worker(script, { workerData: process.ppid, env: {}, execArgv: [] }).unref()
}
