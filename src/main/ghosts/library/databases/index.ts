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
    /** Before a file goes that can be open here. */
    async letGo(): Promise<void> {
      if (running || waiting) await request({ op: 'closeAll', dbPath: '', roomBytes: 0 })
    },
    dispose(): void {
      isDisposed = true
      clearTimeout(idle)
      end()
    },
  }
}
