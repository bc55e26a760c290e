import { workerData } from 'node:worker_threads'
import { endProcessGroup, isProcessRunning } from '@marnu/host-files/processes'

const EVERY_MS = 1000

// A thread of its own still runs while the rest of the process is in an endless loop.
setInterval(() => {
  if (process.ppid === workerData && isProcessRunning(workerData)) return
  // With all that it has started itself, where it leads a group.
  if (!endProcessGroup(process.pid, 'SIGKILL')) process.kill(process.pid, 'SIGKILL')
}, EVERY_MS)
