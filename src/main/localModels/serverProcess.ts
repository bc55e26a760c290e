import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { endProcessGroup } from '@marnu/host-files/processes'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { isCertainlyProcess, readProcessStartIdentity } from '../foundation/processIdentity'
import type { Logger } from '../foundation/types'
import { SOFT_STOP_MS, START_TIMEOUT_MS, STOP_TIMEOUT_MS } from './limits'
import type { Environment } from './types'

export interface Launch {
  readonly command: string
  readonly args: readonly string[]
  readonly env: Environment
}

export interface ServerProcess {
  isRunning(): boolean
  /** Answers when the server does; rejects with its last words when it ends before. */
  start(launch: Launch, isReady: () => Promise<boolean>): Promise<void>
  stop(): Promise<void>
  /** Nothing starts any more, not even what was about to. */
  dispose(): Promise<void>
  /** Ends the server of an earlier run that was broken off. */
  endLeftover(): Promise<void>
}

const LAST_WORDS = 2000
const POLL_MS = 150

/** A server that lives as long as the app. `record`: where it is noted, so that the next run ends what a crash has left. */
export function createServerProcess(record: string, log: Logger): ServerProcess {
  let child: ChildProcess | undefined
  let isDisposed = false

  const isRunning = () => child !== undefined

  async function stop(): Promise<void> {
    const running = child
    if (!running?.pid) return
    const ended = new Promise<true>((resolve) => running.once('exit', () => resolve(true)))
    endProcessGroup(running.pid, 'SIGTERM')
    if (await Promise.race([ended, wait(SOFT_STOP_MS, false, { ref: false })])) return
    endProcessGroup(running.pid, 'SIGKILL')
    if (!(await Promise.race([ended, wait(STOP_TIMEOUT_MS - SOFT_STOP_MS, false, { ref: false })]))) {
      throw new Error('the server does not end')
    }
  }

  return {
    isRunning,
    stop,
    dispose() {
      isDisposed = true
      return stop()
    },
    endLeftover: () => endLeftover(record),
    async start({ command, args, env }, isReady) {
      // One that no longer answers would be out of reach once another takes its place.
      await stop()
      if (isDisposed) throw new Error('the app is being closed')
      // A group of its own, so that what it starts for each model ends with it.
      const started = spawn(command, args, {
        env,
        detached: process.platform !== 'win32',
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
      })
      child = started
      let lastWords = ''
      const listen = (text: Buffer) => (lastWords = (lastWords + text.toString()).slice(-LAST_WORDS))
      started.stdout.on('data', listen)
      started.stderr.on('data', listen)
      const failed = new Promise<never>((_, reject) => {
        started.once('error', reject)
        started.once('exit', (code) => {
          if (child === started) child = undefined
          // What it has started for its models may live on without it.
          if (started.pid && process.platform !== 'win32') endProcessGroup(started.pid, 'SIGKILL')
          fs.rmSync(record, { force: true })
          log.info('a local model server has ended', { command, code, lastWords: lastWords.slice(-500) })
          reject(new Error(lastWords.trim() || `the server ended with code ${code}`))
        })
      })
      failed.catch(() => {
        // An end after the start is told by `isRunning`.
        if (!started.pid && child === started) child = undefined
      })
      const ready = async () => {
        const deadline = Date.now() + START_TIMEOUT_MS
        while (!(await isReady())) {
          if (child !== started) return
          if (Date.now() > deadline) throw new Error('the server does not answer')
          await wait(POLL_MS)
        }
      }
      try {
        if (started.pid) await note(record, started.pid)
        await Promise.race([ready(), failed])
      } catch (error) {
        await stop().catch((failure: unknown) => log.warn('a failed server stays', failure))
        throw error
      }
    },
  }
}

async function note(record: string, pid: number): Promise<void> {
  const start = await readProcessStartIdentity(pid)
  if (start.state !== 'running') return
  fs.mkdirSync(path.dirname(record), { recursive: true })
  fs.writeFileSync(record, JSON.stringify({ pid, identity: start.identity }), { mode: 0o600 })
}

async function endLeftover(record: string): Promise<void> {
  const noted = fs.existsSync(record) ? parseJsonRecord(fs.readFileSync(record, 'utf8')) : undefined
  const { pid, identity } = noted ?? {}
  if (typeof pid !== 'number' || typeof identity !== 'string') return
  if (await isCertainlyProcess(pid, identity)) {
    endProcessGroup(pid, 'SIGKILL')
    for (let tries = 0; tries < 20 && (await isCertainlyProcess(pid, identity)); tries++) await wait(50)
  }
  fs.rmSync(record, { force: true })
}
