/*
 * Hands this thread's port to serveReader, and throws at once outside a worker thread.
 */
import { parentPort } from 'node:worker_threads'
import { serveReader } from '../main/agents/pastSessions/readerThread'

if (!parentPort) throw new Error('past sessions are read in a thread')
serveReader(parentPort)
