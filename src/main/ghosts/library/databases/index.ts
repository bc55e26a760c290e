import { rm } from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { Helper, Shell } from '../../../../shell/types'
import { helperEnvironment } from '../../../foundation/helperEnvironment'
import { createStops } from '../../../foundation/stops'
import { LibraryError } from '../answers'
import { DATABASE_IDLE_MS, HEAP_MB, MAX_WAITING_REQUESTS, STATEMENT_LIMIT_MS, WHOLE_LIMIT_MS } from './limits'
import type { DatabaseAnswer, DatabaseOrder } from './work'

interface DatabasesOptions {
  readonly startHelper: Shell['startHelper']
  readonly folder: string
  readonly limitMs?: number
}

export type GhostDatabases = ReturnType<typeof createGhostDatabases>

/** Also where the system takes capitals for the same. */
const DATABASE = /\.sqlite$/iu
/** What SQLite keeps beside a database until a change is complete. */
const COMPANIONS = ['-journal', '-wal', '-shm']
const COMPANION = /\.sqlite-(?:journal|wal|shm)$/iu

/** SQLite does what these say, also to files elsewhere: only it may write them. */
export function refuseCompanion(name: string): void {
  if (COMPANION.test(name)) throw new LibraryError('PATH_INVALID', `数据库附属文件只由数据库写入:${name}`)
}

/**
 * The databases of one plug-in, in a process of their own: only that can be ended in the middle of a statement that never
 * ends. It works on one request at a time, and goes when none comes for a while.
 */
export function createGhostDatabases({ startHelper, folder, limitMs = STATEMENT_LIMIT_MS }: DatabasesOptions) {
  const inTurn = createWorkQueue()
  let running: Helper | undefined
  let idle: NodeJS.Timeout | undefined
  let lastId = 0
  let waiting = 0
  let isDisposed = false

  function start(): Helper {
    const helper = startHelper('ghostDatabase', {
      ...{ serviceName: 'marnu-plugin-database', workingDir: folder, env: helperEnvironment(), heapMb: HEAP_MB },
    })
    helper.on('exit', () => {
      if (running === helper) running = undefined
    })
    return helper
  }

  function end(): void {
    running?.kill()
    running = undefined
  }

  async function ask(order: Omit<DatabaseOrder, 'id'>): Promise<DatabaseAnswer> {
    if (isDisposed) throw new LibraryError('CANCELLED', '插件已停用或已更新')
    clearTimeout(idle)
    const id = ++lastId
    const stops = createStops()
    running ??= start()
    const helper = running
    try {
      return await new Promise<DatabaseAnswer>((resolve, reject) => {
        const isWhole = order.op === 'backup' || order.op === 'check' || order.op === 'migrate'
        const late = () => {
          reject(new LibraryError('DB_ERROR', '语句超时,已中止'))
          end()
        }
        const timer = setTimeout(late, isWhole ? Math.max(limitMs, WHOLE_LIMIT_MS) : limitMs)
        stops.add(
          () => clearTimeout(timer),
          helper.on('exit', () => reject(new LibraryError('DB_ERROR', '数据库进程已结束'))),
          helper.on('message', (message) => {
            const answer = message as { readonly id: number; readonly result: DatabaseAnswer }
            if (answer.id === id) resolve(answer.result)
          }),
        )
        helper.send({ id, ...order })
      })
    } finally {
      stops.dispose()
      idle = setTimeout(end, DATABASE_IDLE_MS).unref()
    }
  }

  async function request(order: Omit<DatabaseOrder, 'id'>): Promise<DatabaseAnswer> {
    if (waiting >= MAX_WAITING_REQUESTS) throw new LibraryError('RATE_LIMITED', '等待中的数据库请求过多')
    waiting++
    try {
      return await inTurn(() => ask(order))
    } finally {
      waiting--
    }
  }

  return {
    request,
    /** Replaces or removes a file, or a folder with all that it holds, while no database is open there. */
    async apart<T>(name: string, isFolder: boolean, work: () => Promise<T>): Promise<T> {
      if (!isFolder && !DATABASE.test(name)) return work()
      return inTurn(async () => {
        const dbPath = path.join(folder, name)
        const companions = isFolder ? [] : COMPANIONS.map((end) => dbPath + end)
        const isHalfDone = (await Promise.all(companions.map((one) => isReachable(one)))).includes(true)
        // A killed process has left it so. Opened, it becomes whole, should it stay after all.
        if (isHalfDone) await ask({ op: 'userVersion', dbPath, roomBytes: 0 }).catch(() => {}) // else it goes as it is
        if (running) await ask({ op: 'closeAll', dbPath: '', roomBytes: 0 })
        const result = await work()
        // They would be played back into the next file of this name.
        for (const one of companions) await rm(one, { force: true })
        return result
      })
    },
    dispose(): void {
      isDisposed = true
      clearTimeout(idle)
      end()
    },
  }
}
