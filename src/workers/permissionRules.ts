/*
 * Hands this thread's port to serveRules, and throws at once outside a worker thread.
 */
import { parentPort } from 'node:worker_threads'
import { serveRules } from '../main/permissionReview/ruleThread'

if (!parentPort) throw new Error('actions are judged in a thread')
serveRules(parentPort)
