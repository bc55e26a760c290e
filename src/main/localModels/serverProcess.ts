import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { isProcessAlive, readProcessStartIdentity } from '../foundation/processIdentity'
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
}

const LAST_WORDS = 2000
const POLL_MS = 150

/** A server that lives as long as the app. `record`: where it is noted, so that the next start ends what a crash has left. */
export function createServerProcess(record: string, log: Logger): ServerProcess {
  let child: ChildProcess | undefined

  const isRunning = () => child !== undefined

  async function stop(): Promise<void> {
    const running = child
    if (!running?.pid) return
    const ended = new Promise<true>((resolve) => running.once('exit', () => resolve(true)))
    if (!isRunning()) return
    endTree(running.pid, 'SIGTERM')
    if (await Promise.race([ended, wait(SOFT_STOP_MS, false, { ref: false })])) return
    endTree(running.pid, 'SIGKILL')
    if (!(await Promise.race([ended, wait(STOP_TIMEOUT_MS - SOFT_STOP_MS, false, { ref: false })]))) {
      throw new Error('the server does not end')
    }
  }

  return {
    isRunning,
    stop,
    async start({ command, args, env }, isReady) {
      await endLeftover(record)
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
          fs.rmSync(record, { force: true })
          log.info('a local model server has ended', { command, code })
          reject(new Error(lastWords.trim() || `the server ended with code ${code}`))
        })
      })
      failed.catch(() => {
        // An end after the start is told by `isRunning`.
        if (!started.pid && child === started) child = undefined
      })
      if (started.pid) await note(record, started.pid)
      const ready = async () => {
        const deadline = Date.now() + START_TIMEOUT_MS
        while (!(await isReady())) {
          if (child !== started) return
          if (Date.now() > deadline) throw new Error('the server does not answer')
          await wait(POLL_MS)
        }
      }
      try {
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

/** Only a process that is certainly the noted one. */
async function endLeftover(record: string): Promise<void> {
  const noted = fs.existsSync(record) ? parseJsonRecord(fs.readFileSync(record, 'utf8')) : undefined
  const { pid, identity } = noted ?? {}
  if (typeof pid !== 'number' || typeof identity !== 'string') return
  if (await isProcessAlive(pid, identity)) {
    endTree(pid, 'SIGKILL')
    for (let tries = 0; tries < 20 && (await isProcessAlive(pid, identity)); tries++) await wait(50)
  }
  fs.rmSync(record, { force: true })
}

function endTree(pid: number, signal: NodeJS.Signals): void {
  try {
    if (process.platform !== 'win32') process.kill(-pid, signal)
    else
      execFileSync('taskkill', ['/PID', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true, timeout: 5000 })
  } catch {
    // It has ended already.
  }
}
