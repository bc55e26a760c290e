/*
 * Lines up the work of each session on a chain of promises: every run puts its own end at the tail
 * and waits for the tail it found. A restart joins the same chain, but first marks the session and
 * rejects those who wait. A lock stays in the map only while somebody runs or waits, which is what
 * `isSending` reads.
 */
import { AsyncLocalStorage } from 'node:async_hooks'

export interface SendLocks {
  isSending(sessionId: string): boolean
  /** Runs the sends of one session one after another. Work that holds the lock may take it again. */
  withSendToSessionLock<T>(sessionId: string, work: () => Promise<T>): Promise<T>
  /** Takes the session over: the running send ends first, waiting and new ones are turned away. */
  withSessionRestartLock<T>(sessionId: string, work: () => Promise<T>): Promise<T>
}

interface Hold {
  /**
   * Calls that outlive the work still see this hold in their async context; once it is false, they
   * must queue like others.
   */
  active: boolean
}

interface SessionLock {
  /** Settles when the last holder has released. */
  tail: Promise<void>
  /**
   * Counts the running one and those who wait.
   */
  holders: number
  readonly waiters: Set<(reason: Error) => void>
  restart: symbol | undefined
}

export function createSendLocks(): SendLocks {
  const locks = new Map<string, SessionLock>()
  /** What the running chain of asynchronous calls holds. */
  const heldLockKeys = new AsyncLocalStorage<ReadonlyMap<string, Hold>>()

  function lockOf(sessionId: string): SessionLock {
    const known = locks.get(sessionId)
    if (known) return known
    const lock: SessionLock = { tail: Promise.resolve(), holders: 0, waiters: new Set(), restart: undefined }
    locks.set(sessionId, lock)
    return lock
  }

  async function runLocked<T>(sessionId: string, work: () => Promise<T>, restartToken?: symbol): Promise<T> {
    const lock = lockOf(sessionId)
    const previous = lock.tail
    let release = () => {}
    const released = new Promise<void>((resolve) => {
      release = resolve
    })
    // Chained to the previous tail as well: a rejected waiter releases at once, but whoever comes
    // next must still wait for the running work.
    lock.tail = previous.then(() => released)
    lock.holders += 1
    const hold: Hold = { active: true }
    try {
      if (lock.holders > 1) await waitForTurn(lock, previous)
      // A restart can come just after the turn was granted, when there is no waiter left to
      // reject, so the mark is checked again.
      assertSessionNotRestarting(lock, restartToken)
      return await heldLockKeys.run(new Map([...(heldLockKeys.getStore() ?? []), [sessionId, hold]]), work)
    } finally {
      hold.active = false
      release()
      lock.holders -= 1
      if (!lock.holders) locks.delete(sessionId)
    }
  }

  return {
    isSending: (sessionId) => locks.has(sessionId),
    async withSendToSessionLock(sessionId, work) {
      assertSessionNotRestarting(locks.get(sessionId))
      return heldLockKeys.getStore()?.get(sessionId)?.active ? work() : runLocked(sessionId, work)
    },
    async withSessionRestartLock(sessionId, work) {
      const lock = lockOf(sessionId)
      assertSessionNotRestarting(lock)
      const token = Symbol(sessionId)
      // Set before the waiters are rejected, so nobody new gets in; the token lets the restart
      // itself pass the check.
      lock.restart = token
      for (const reject of lock.waiters) reject(sessionRestarting())
      try {
        return await runLocked(sessionId, work, token)
      } finally {
        lock.restart = undefined
      }
    },
  }
}

function waitForTurn(lock: SessionLock, previous: Promise<void>): Promise<void> {
  return new Promise<void>((resolve, reject) => {
    lock.waiters.add(reject)
    previous.then(() => {
      lock.waiters.delete(reject)
      resolve()
    })
  })
}

function assertSessionNotRestarting(lock: SessionLock | undefined, token?: symbol): void {
  if (lock?.restart && lock.restart !== token) throw sessionRestarting()
}

function sessionRestarting(): Error {
  return Object.assign(new Error('Session restart is in progress'), { code: 'SESSION_RUNNING' })
}
