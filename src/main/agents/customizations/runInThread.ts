import path from 'node:path'
import { askThread } from '../../foundation/threads'
import type { ThreadTask, ThreadTasks } from './customizationTasks'

/** A file system that doesn't answer must not keep the user waiting for ever. */
const LIMIT_MS = 20_000
const MAX_MEMORY_MB = 512

/** Runs one task in a thread of its own, whose script lies in this folder. */
export function runInThread<Name extends keyof ThreadTasks>(
  workersDir: string,
  name: Name,
  ...args: Parameters<ThreadTasks[Name]>
): Promise<ReturnType<ThreadTasks[Name]>> {
  const task: ThreadTask<Name> = { name, args }
  return askThread(path.join(workersDir, 'customizations.js'), task, { limitMs: LIMIT_MS, maxHeapMb: MAX_MEMORY_MB })
}
