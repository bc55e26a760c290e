/*
 * Runs the packing and reading of session files in a worker thread: createBundleThread is the
 * asking side, serveBundles the answering side, and an order's single key tells them which work is
 * meant.
 */
import path from 'node:path'
import type { MessagePort } from 'node:worker_threads'
import { LastingThread, PortCalls } from '../../foundation/lastingThread'
import { type PackOrder, packBundle, type ReadBundle, type ReadOrder, readBundle } from './bundle'

type Order = { readonly pack: PackOrder } | { readonly read: ReadOrder }

interface Work {
  readonly signal: AbortSignal
  /** From 0 to 1. */
  readonly tell?: (part: number) => void
}

export interface BundleThread {
  pack(order: PackOrder, work: Work): Promise<void>
  read(order: ReadOrder, work: Work): Promise<ReadBundle>
}

/** Packing, sealing and looking through hundreds of megabytes holds up nobody here: each file gets a thread. */
export function createBundleThread(workersDir: string): BundleThread {
  async function ask<Answer>(order: Order, { signal, tell }: Work): Promise<Answer> {
    // An abort that came earlier would not fire the listener below, so it is checked before a
    // thread starts.
    signal.throwIfAborted()
    const thread = new LastingThread(path.join(workersDir, 'sessionFiles.js'), 'the thread for session files ended')
    // Serves both as the abort listener and as the normal end; a reason that is no Error is
    // replaced by one.
    const end = () => thread.end(signal.reason instanceof Error ? signal.reason : new Error('cancelled'))
    signal.addEventListener('abort', end)
    try {
      return await thread.ask<Answer, number>(order, { onNews: tell })
    } finally {
      signal.removeEventListener('abort', end)
      // The thread ends after success and failure alike, as it serves one order only.
      end()
    }
  }
  return { pack: (pack, work) => ask({ pack }, work), read: (read, work) => ask({ read }, work) }
}

export function serveBundles(port: MessagePort): void {
  new PortCalls(port, (order: Order, { tell }) =>
    'pack' in order ? packBundle(order.pack, tell) : readBundle(order.read, tell),
  )
}
