/*
 * Forks a worker script as a Node process of its own and wraps it in a small handle for messages,
 * its end and killing it. A normal exit and a failed start both lead through `end`, so that exit
 * listeners need to know only one event.
 */
import { fork } from 'node:child_process'
import path from 'node:path'
import type { Helper, HelperOptions } from './types'

export function startHelper(workersDir: string, script: string, options: HelperOptions): Helper {
  const child = fork(path.join(workersDir, `${script}.js`), options.args, {
    cwd: options.workingDir,
    env: options.env,
    execArgv: options.heapMb
      ? [`--max-old-space-size=${options.heapMb.old}`, `--max-semi-space-size=${options.heapMb.young}`]
      : [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const exitListeners = new Set<(code: number | null) => void>()
  // Emptying the set lets a listener hear of the end once. One that is added after the end is not
  // called.
  const end = (code: number | null) => {
    for (const listener of exitListeners) listener(code)
    exitListeners.clear()
  }
  child.on('exit', end)
  // With a pid the child did start, and its own `exit` will report the end.
  child.on('error', () => child.pid === undefined && end(null)) // it could not be started at all
  return {
    get pid() {
      return child.pid
    },
    send(message) {
      // The empty callback takes the error of a failed send, which Node would otherwise emit as
      // `error` on the child.
      if (child.connected) child.send(message as object, () => {}) // "exit" tells that it has ended
    },
    on(event: 'message' | 'exit', listener: ((message: unknown) => void) | ((code: number | null) => void)) {
      if (event === 'exit') {
        exitListeners.add(listener as (code: number | null) => void)
        return () => void exitListeners.delete(listener as (code: number | null) => void)
      }
      child.on('message', listener as (message: unknown) => void)
      return () => void child.off('message', listener as (message: unknown) => void)
    },
    kill: () => void child.kill(),
  }
}
