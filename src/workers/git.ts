/*
 * Hands this thread's port to serveGitRuns, and throws at once outside a worker thread.
 */
import { parentPort } from 'node:worker_threads'
import { serveGitRuns } from '../main/workspace/git/gitThread'

if (!parentPort) throw new Error('git is started from a thread')
serveGitRuns(parentPort)
