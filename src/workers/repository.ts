/*
 * Hands this thread's port and a newly created repository work to the server, and throws outside a
 * worker thread.
 */
import { parentPort } from 'node:worker_threads'
import { createRepositoryWork } from '../main/workspace/review/repositoryWork'
import { serveRepositoryWork } from '../main/workspace/review/repositoryWorker'

if (!parentPort) throw new Error('repositories are reviewed in a thread')
serveRepositoryWork(parentPort, createRepositoryWork())
