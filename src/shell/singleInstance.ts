import crypto from 'node:crypto'
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isProcessRunning } from '@marnu/host-files/processes'

/** For an owner that is busy, and for one that is quitting. */
const OWNER_LIMIT_MS = 30_000
const PUT_BACK_MS = 1_000
const MAX_HANDOVER_CHARS = 1024 * 1024

export interface Instance {
  /** From now on a second start waits for the end of this process and then runs itself. */
  quitting(): void
  /** Tells when the user data is removed or moved away while this process works with it. */
  watchData(onGone: () => void): void
  /** Frees the user data for the next start. */
  release(): void
}

export interface InstanceOptions {
  readonly userData: string
  readonly args: readonly string[]
  readonly workingDir: string
  readonly onSecondInstance: (args: readonly string[], workingDir: string) => void
}

/**
 * Makes this process the only one that works with the user data. Null means that another one runs and has taken our
 * arguments. The lock file names the owner's socket; a socket that nobody answers belongs to a process that was killed.
 */
export async function becomeInstance(options: InstanceOptions): Promise<Instance | null> {
  const lock = path.join(options.userData, 'instance.lock')
  const { server, address, setQuitting } = await listen(options)
  const claim = JSON.stringify({ pid: process.pid, address })
  const stopListening = () => {
    server.close()
    removeSocket(address)
  }
  try {
    if (!(await claimOrHandOver(lock, claim, options))) {
      stopListening()
      return null
    }
  } catch (error) {
    stopListening()
    throw error
  }
  removeRemains(options.userData).catch(() => {}) // they only take room
  let stopWatching = () => {}
  return {
    quitting: setQuitting,
    watchData(onGone) {
      stopWatching = watchLock(lock, () => readLock(lock) === claim, onGone)
    },
    release() {
      stopWatching()
      if (readLock(lock) === claim) fs.rmSync(lock, { force: true })
      stopListening()
    },
  }
}

/** True when the lock is ours, false when its owner has taken our arguments. */
async function claimOrHandOver(lock: string, claim: string, options: InstanceOptions): Promise<boolean> {
  for (const deadline = Date.now() + OWNER_LIMIT_MS; Date.now() < deadline; ) {
    if (claimLock(lock, claim)) return true
    const holder = readLock(lock)
    const answer = holder === null ? 'gone' : await handOver(socketOf(holder), options)
    if (answer === 'taken') return false
    if (answer === 'gone' && holder !== null) dropStaleLock(lock, holder)
    else await sleep(50)
  }
  throw new Error('another Marnu works with the same data, but neither answers nor ends')
}

/** Creates the lock with its whole content at once, or answers false when there is one. */
function claimLock(lock: string, claim: string): boolean {
  const draft = `${lock}.${process.pid}-${crypto.randomUUID()}`
  try {
    fs.writeFileSync(draft, claim, { mode: 0o600 })
    fs.linkSync(draft, lock)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  } finally {
    fs.rmSync(draft, { force: true })
  }
}

function watchLock(lock: string, isOurs: () => boolean, onGone: () => void): () => void {
  let settling: NodeJS.Timeout | undefined
  const check = () => {
    clearTimeout(settling)
    // Another start that has taken the lock for a stale one puts it back at once.
    settling = setTimeout(() => !isOurs() && onGone(), PUT_BACK_MS).unref()
  }
  const folder = path.dirname(lock)
  // A file doesn't hear when its folder moves.
  const watchers = [
    watch(lock, check),
    watch(path.dirname(folder), (_, name) => name === path.basename(folder) && check()),
  ]
  return () => {
    clearTimeout(settling)
    for (const watcher of watchers) watcher?.close()
  }
}

function watch(target: string, listener: fs.WatchListener<string>): fs.FSWatcher | undefined {
  try {
    return fs.watch(target, { persistent: false }, listener).on('error', () => {})
  } catch {
    return undefined // not everything can be watched
  }
}

/** Another start may have replaced the stale lock meanwhile: moved away first, a fresh one can be put back. */
function dropStaleLock(lock: string, stale: string) {
  const aside = `${lock}.${process.pid}-${crypto.randomUUID()}`
  try {
    fs.renameSync(lock, aside)
    if (readLock(aside) === stale) removeSocket(socketOf(stale))
    else fs.linkSync(aside, lock)
  } catch {
    // somebody else was faster: the next attempt sees whose lock it is
  }
  fs.rmSync(aside, { force: true })
}

function readLock(lock: string): string | null {
  try {
    return fs.readFileSync(lock, 'utf8')
  } catch {
    return null // free
  }
}

function socketOf(holder: string): string {
  try {
    const { address } = JSON.parse(holder)
    return typeof address === 'string' ? address : ''
  } catch {
    return '' // damaged, so nobody listens
  }
}

function handOver(address: string, { args, workingDir }: InstanceOptions): Promise<'taken' | 'quitting' | 'gone'> {
  return new Promise((resolve) => {
    if (!address) return resolve('gone')
    const socket = net.connect(address)
    let answer = ''
    socket.setEncoding('utf8')
    socket.setTimeout(OWNER_LIMIT_MS, () => {
      resolve('quitting') // it lives, but has no time for us: the caller's limit is over, too
      socket.destroy()
    })
    socket.on('connect', () => socket.write(`${JSON.stringify({ args, workingDir })}\n`))
    socket.on('data', (text) => {
      answer += text
    })
    socket.on('error', () => resolve('gone'))
    socket.on('close', () => resolve(answer === 'taken' || answer === 'quitting' ? answer : 'gone'))
  })
}

async function listen({ userData, onSecondInstance }: InstanceOptions) {
  let quitting = false
  const server = net.createServer((socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', () => socket.destroy())
    socket.on('data', (chunk) => {
      text += chunk
      if (text.length > MAX_HANDOVER_CHARS) return socket.destroy()
      if (!text.endsWith('\n')) return
      const request = parseHandover(text)
      if (!request) return socket.destroy()
      socket.end(quitting ? 'quitting' : 'taken')
      if (!quitting) onSecondInstance(request.args, request.workingDir)
    })
  })
  const address = socketAddress(userData)
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(address, resolve)
  })
  server.unref()
  return {
    server,
    address,
    setQuitting: () => {
      quitting = true
    },
  }
}

/** In a folder that only this user may enter: beside the data, or elsewhere when that path is too long for a socket. */
function socketAddress(userData: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\marnu-${crypto.randomUUID()}`
  const parent = Buffer.byteLength(userData) < 72 ? userData : os.tmpdir()
  return path.join(fs.mkdtempSync(path.join(parent, `instance-${process.pid}-`)), 'host')
}

/** What starts have left that were killed before they owned the lock. Their process's id is a part of the name. */
async function removeRemains(userData: string) {
  for (const name of await fs.promises.readdir(userData)) {
    const pid = Number(/^instance(?:-|\.lock\.)(\d+)-/.exec(name)?.[1])
    if (pid && !isProcessRunning(pid)) await fs.promises.rm(path.join(userData, name), { recursive: true, force: true })
  }
}

function removeSocket(address: string) {
  if (/instance-[\w-]+\/host$/.test(address)) fs.rmSync(path.dirname(address), { recursive: true, force: true })
}

function parseHandover(text: string): { args: string[]; workingDir: string } | null {
  try {
    const { args, workingDir } = JSON.parse(text)
    const valid = Array.isArray(args) && args.every((arg) => typeof arg === 'string') && typeof workingDir === 'string'
    return valid ? { args, workingDir } : null
  } catch {
    return null
  }
}
