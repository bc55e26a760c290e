import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { type ArchiveRequest, runArchiveOperation } from '../main/workspace/worktrees/archive/operations'

// One thread for one archive: packing a whole project would keep the host from answering.
const request = workerData as ArchiveRequest
void answerOnce(() => runArchiveOperation(request)).finally(() => {
  if ('key' in request) request.key.fill(0)
})
