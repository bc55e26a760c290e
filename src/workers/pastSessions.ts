import { parentPort } from 'node:worker_threads'
import { serveReader } from '../main/agents/pastSessions/thread'

if (!parentPort) throw new Error('past sessions are read in a thread')
serveReader(parentPort)
