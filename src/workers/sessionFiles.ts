/*
 * Hands this thread's port to serveBundles, and throws at once outside a worker thread.
 */
import { parentPort } from 'node:worker_threads'
import { serveBundles } from '../main/sessions/share/bundleThread'

if (!parentPort) throw new Error('session files are read in a thread')
serveBundles(parentPort)
