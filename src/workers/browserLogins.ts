import { workerData } from 'node:worker_threads'
import { type CopyOrder, copyProfile } from '../main/browser/managed/logins/copyProfile'
import { answerOnce } from '../main/foundation/threads'

void answerOnce(() => copyProfile(workerData as CopyOrder))
