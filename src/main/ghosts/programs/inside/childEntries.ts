/*
 * Presents a program that the host runs as an object with streams, `kill` and an `exit` event,
 * though only messages connect the two. `open` registers it under its id, and `receive` turns
 * later messages into output or the end. Input goes one chunk at a time, each waiting for
 * `child-stdin-taken`.
 */
import { EventEmitter } from 'node:events'
import { Readable, Writable } from 'node:stream'
import { MAX_STDIN_CHUNK_CHARS } from '../limits'
import type { FromProgram, ToProgram } from '../messages'

/**
 * Base64 makes 4 characters of 3 bytes, so a quarter stays below the limit: with 4000 characters,
 * 1000 bytes become 1336.
 */
const CHUNK_BYTES = MAX_STDIN_CHUNK_CHARS / 4

type ChildMessage = Extract<ToProgram, { readonly type: 'child-stdin-taken' | 'child-output' | 'child-exit' }>

/** Another program of the plug-in, as the one that has started it sees it: much like a child process of Node's. */
class ChildEntry extends EventEmitter {
  exitCode: number | null = null
  signalCode: string | null = null
  readonly stdout = new Readable({ read() {} })
  readonly stderr = new Readable({ read() {} })
  readonly stdin: Writable
  /** What was written last is on its way, or of no more use. */
  taken = (): void => {}

  constructor(
    readonly id: string,
    readonly tell: (message: FromProgram) => void,
  ) {
    super()
    this.stdin = new Writable({
      write: async (bytes: Buffer, _encoding, done) => {
        // Stops once the child has exited; the rest is dropped without an error.
        for (let start = 0; start < bytes.length && this.exitCode === null && this.signalCode === null; ) {
          const b64 = bytes.subarray(start, start + CHUNK_BYTES).toString('base64')
          await new Promise<void>((resolve) => {
            this.taken = resolve
            tell({ type: 'child-stdin', childId: id, b64 })
          })
          start += CHUNK_BYTES
        }
        done()
      },
      final(done) {
        tell({ type: 'child-stdin-end', childId: id })
        done()
      },
    })
  }

  /**
   * Only asks for it; the exit is known when `child-exit` arrives.
   */
  kill(): void {
    this.tell({ type: 'child-kill', childId: this.id })
  }
}

export function createChildEntries(tell: (message: FromProgram) => void, stay: (isNeeded: boolean) => void) {
  const running = new Map<string, ChildEntry>()
  return {
    open(id: string): ChildEntry {
      const child = new ChildEntry(id, tell)
      running.set(id, child)
      stay(true)
      return child
    },
    receive(message: ChildMessage): void {
      const child = running.get(message.childId)
      if (!child) return
      if (message.type === 'child-stdin-taken') return void child.taken()
      if (message.type === 'child-output') return void child[message.stream].push(Buffer.from(message.b64, 'base64'))
      running.delete(child.id)
      // With the last child gone, this reason to keep the process alive ends.
      if (!running.size) stay(false)
      Object.assign(child, { exitCode: message.code, signalCode: message.signal })
      // Wakes a write whose answer won't come any more; it sees the exit set above and stops.
      child.taken()
      child.stdout.push(null)
      child.stderr.push(null)
      child.emit('exit', message.code, message.signal)
    },
  }
}
