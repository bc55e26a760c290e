import { createHash } from 'node:crypto'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { steadyNow } from '../../../foundation/clock'
import { errorText } from '../../../foundation/errorCode'
import { createToolBridge } from '../../../tools/bridge'
import type { PeerKey } from '../../types'
import { MAX_RUNS, RUN_TIMING } from '../line/limits'
import type { RunMethod, RunTiming } from '../line/types'
import { HostedRun, type HostedRunOptions } from './hostedRun'

export interface AgentHostOptions extends Pick<HostedRunOptions, 'startSession' | 'folder' | 'log'> {
  readonly timing?: Partial<RunTiming>
}

/** A request that this computer refuses. Its `code` tells the other one that another try makes no sense. */
class RunRefusal extends Error {
  constructor(
    readonly code: 'REMOTE_AGENT_NOT_FOUND' | 'REMOTE_AGENT_INVALID' | 'REMOTE_AGENT_UNAVAILABLE',
    message: string,
  ) {
    super(`[${code}] ${message}`)
  }
}

interface Known {
  readonly device: PeerKey
  readonly run: HostedRun
  readAt: number
  endedAt?: number
}

/** Runs agents for the other computers of the account: their program, login and models are here, their files there. */
export function createAgentHost({ timing: changed, log, ...options }: AgentHostOptions) {
  const timing = { ...RUN_TIMING, ...changed }
  const bridge = createToolBridge(log)
  const known = new Map<string, Known>()
  const byConversation = new Map<string, HostedRun>()
  const sweeping = setInterval(sweep, Math.min(timing.unreadMs / 4, 15_000)).unref()

  function end(one: Known, reason: string): void {
    if (one.endedAt !== undefined) return
    one.endedAt = steadyNow()
    log.info('an agent of another computer ends', { device: one.device, reason })
    one.run.end(reason).catch((error) => log.warn('an agent did not end well', { error: errorText(error) }))
  }

  function sweep(): void {
    const now = steadyNow()
    for (const [key, one] of known) {
      if (one.endedAt === undefined && now - one.readAt > timing.unreadMs) end(one, 'controller-gone')
      if (one.endedAt !== undefined && now - one.endedAt > timing.rememberMs) known.delete(key)
    }
    const runs = new Set([...known.values()].map(({ run }) => run))
    for (const [id, run] of byConversation) if (!runs.has(run)) byConversation.delete(id)
  }

  function open(device: PeerKey, key: string): JsonRecord {
    if (known.has(key)) return {}
    const working = [...known.values()].filter(({ endedAt }) => endedAt === undefined)
    if (working.length >= MAX_RUNS) throw new RunRefusal('REMOTE_AGENT_UNAVAILABLE', 'too many agents work here')
    const takeOver = async (sessionId: string, run: HostedRun) => {
      const id = `away-${createHash('sha256').update(`${device}\n${sessionId}`).digest('hex').slice(0, 32)}`
      const earlier = byConversation.get(id)
      byConversation.set(id, run)
      // Both would write to the same record.
      await earlier?.end('superseded').catch(() => undefined)
      return id
    }
    known.set(key, { device, run: new HostedRun({ ...options, log, bridge, takeOver }), readAt: steadyNow() })
    return {}
  }

  async function read({ run }: Known, from: unknown): Promise<JsonRecord> {
    const { outgoing } = run.talk
    if (typeof from !== 'number') throw new Error('a read needs its place')
    let late: NodeJS.Timeout | undefined
    const isLate = new Promise<void>((resolve) => {
      late = setTimeout(resolve, timing.readWaitMs)
    })
    const text = outgoing.read(from)
    if (!text && !run.talk.ended) await Promise.race([outgoing.whenMore(from), isLate])
    clearTimeout(late)
    return { text: text || outgoing.read(from), ...(run.talk.ended && { isOver: true }) }
  }

  return {
    /** A request of one of the account's devices. Whether it may ask for this at all is settled before. */
    async answer(device: PeerKey, method: RunMethod, request: unknown): Promise<unknown> {
      const { run: id, from, at, text } = isRecord(request) ? request : {}
      if (typeof id !== 'string' || !/^[\w-]{1,64}$/.test(id)) {
        throw new RunRefusal('REMOTE_AGENT_INVALID', 'a run needs its id')
      }
      const key = `${device}\n${id}`
      if (method === 'open') return open(device, key)
      const one = known.get(key)
      if (!one) throw new RunRefusal('REMOTE_AGENT_NOT_FOUND', 'the agent has ended')
      one.readAt = steadyNow()
      try {
        if (method === 'read') return await read(one, from)
        if (method === 'write') {
          if (typeof at !== 'number' || !(at >= 0) || typeof text !== 'string') throw new Error('a write says nothing')
          one.run.talk.receive(at, text)
        }
        if (method === 'stop') one.run.stop()
        if (method === 'close') end(one, 'closed')
        return {}
      } catch (error) {
        // Nothing that follows in the stream can be trusted.
        end(one, 'invalid')
        throw new RunRefusal('REMOTE_AGENT_INVALID', errorText(error))
      }
    },
    /** The devices for which an agent works just now: the app should not end unasked, nor the computer sleep. */
    turnRunningControllers(): readonly PeerKey[] {
      const working = [...known.values()].filter(({ run }) => run.isTurnRunning)
      return [...new Set(working.map(({ device }) => device))]
    },
    /** It may not have agents here any more. */
    endRunsOf(device: PeerKey): void {
      for (const one of known.values()) if (one.device === device) end(one, 'access-revoked')
    },
    /** For the end of the owner's stay, and of the app. */
    async dispose(): Promise<void> {
      clearInterval(sweeping)
      for (const one of known.values()) end(one, 'account-changed')
      await Promise.allSettled([...known.values()].map(({ run }) => run.end('account-changed')))
      known.clear()
      await bridge.dispose()
    },
  }
}
