import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { type ArchiveRequest, runArchiveOperation } from '../main/workspace/worktrees/archive/archiveOperations'

// One thread for one archive: packing a whole project would keep the host from answering.
const request = workerData as ArchiveRequest
void answerOnce(async () => {
  try {
    return await runArchiveOperation(request)
  } finally {
    // Before the answer, which ends the thread.
    if ('key' in request) request.key.fill(0)
  }
})
