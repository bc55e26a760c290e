import { parentPort, workerData } from 'node:worker_threads'
import { errorText } from '../main/foundation/errorCode'
import { type ArchiveRequest, runArchiveOperation } from '../main/workspace/worktrees/archive/operations'

// One thread for one archive: packing a whole project would keep the host from answering.
const request = workerData as ArchiveRequest
runArchiveOperation(request)
  .then(
    (result) => ({ ok: true, result }),
    (error) => ({ ok: false, error: errorText(error) }),
  )
  .then((reply) => {
    if ('key' in request) request.key.fill(0)
    parentPort?.postMessage(reply)
  })
