import { parentPort } from 'node:worker_threads'
import { serveCustomizations } from '../main/agents/customizations/thread'

if (!parentPort) throw new Error('customizations are read in a thread')
serveCustomizations(parentPort)
