/*
 * Sends tool calls to plug-ins and matches their answers to the callers who wait. A call is
 * checked against the manifest, its plug-in is spawned, and ask then enters it in the pending map,
 * which the slots, the timer, holds and the state watcher share. Whatever ends a call goes through
 * its settle, and the first to remove it from the map wins. Progress restarts the time limit, a
 * hold suspends it, and dispose cancels what is still open.
 */
import { randomUUID } from 'node:crypto'
import type { GhostTool } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostCallResult, GhostToolMessage } from '@marnu/maker-shared/ghosts/types'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type {
  GhostCall,
  GhostCalls,
  GhostRuntime,
  GhostSlotRequest,
  GhostSlots,
  InstalledGhosts,
  PendingGhostCall,
} from '../types'
import { errorCodeOf } from './errorCodes'
import { CALL_LIMIT_MS, LONGEST_CALL_MS, MAX_FAILURE_CHARS } from './limits'

export interface GhostCallsOptions {
  readonly installed: Pick<InstalledGhosts, 'find'>
  readonly runtime: Pick<GhostRuntime, 'spawn' | 'send' | 'keepAwake' | 'onStateChanged'>
  readonly slots: GhostSlots
  readonly log: Logger
  readonly limitMs?: number
}

export interface ManagedGhostCalls extends GhostCalls {
  dispose(): void
}

/**
 * Its signal is aborted as soon as the call settles, however it ended, so work done on its behalf
 * can stop then.
 */
interface Pending extends PendingGhostCall {
  readonly startedAt: number
  /** How many hold its time limit up. */
  holders: number
  timer?: NodeJS.Timeout
  settle(result: GhostCallResult): void
}

const refuse = (errorCode: string, message: string): GhostCallResult => ({ ok: false, errorCode, message })
const CANCELLED = refuse('CANCELLED', 'The call was cancelled.')

/** Asks the logic of plug-ins to run their tools. Each call ends once: answered, too late, cancelled, or with its plug-in. */
export function createGhostCalls(options: GhostCallsOptions): ManagedGhostCalls {
  const { installed, runtime, slots, log, limitMs = CALL_LIMIT_MS } = options
  const pending = new Map<string, Pending>()
  const started = new Listeners<[PendingGhostCall]>('started call', log)
  const ending = new AbortController()

  // Starts the time limit over, for a new call, on progress and when a hold is let go. While
  // somebody holds the call no timer runs at all, so the overall limit can't end it either.
  function startTimer(call: Pending): void {
    clearTimeout(call.timer)
    if (call.holders) return
    // What remains of the longest time a call may take. With the default limits, progress after 1
    // h 58 min gives 2 more minutes instead of 5. Past the end this is negative and is raised to
    // 0, so the call times out at once. The timer is unref'd and doesn't keep the process alive.
    const left = call.startedAt + LONGEST_CALL_MS - Date.now()
    call.timer = setTimeout(
      () => {
        const totalMs = Date.now() - call.startedAt
        log.warn('ghost tool call timed out', { ghostId: call.ghostKey, tool: call.tool, callId: call.callId, totalMs })
        const text = `工具 ${call.tool} 执行超时(任务可能仍在后台继续,稍后重试或许能直接取回已完成的结果)`
        call.settle(refuse('TIMEOUT', text))
      },
      Math.max(0, Math.min(limitMs, left)),
    ).unref()
  }

  function ask(
    { ghostKey, tool, args, sessionId, toolUseId }: GhostCall,
    signal: AbortSignal,
  ): Promise<GhostCallResult> {
    return new Promise((resolve) => {
      const callId = randomUUID()
      const lifetime = new AbortController()
      const letRest = runtime.keepAwake(ghostKey)
      // Names call before it is declared, which works because it runs only once the abort listener
      // is in place.
      const cancel = () => call.settle(CANCELLED)
      const call: Pending = {
        ...{ callId, ghostKey, tool, signal: lifetime.signal, startedAt: Date.now(), holders: 0 },
        ...(sessionId !== undefined && { sessionId }),
        ...(toolUseId !== undefined && { toolUseId }),
        settle(result) {
          // The guard that makes a call end once. A timeout, an answer and an abort may all
          // arrive, but only the first finds the id in the map; the others change nothing.
          if (!pending.delete(callId)) return
          clearTimeout(call.timer)
          signal.removeEventListener('abort', cancel)
          letRest()
          lifetime.abort()
          // Only the code of a failure is logged, not the plug-in's message.
          const outcome = result.ok ? { ok: true } : { ok: false, errorCode: result.errorCode }
          const totalMs = Date.now() - call.startedAt
          log.info('ghost tool call completed', { ghostId: ghostKey, tool, callId, ...outcome, totalMs })
          resolve(result)
        },
      }
      // Entered before the message goes out, so that a quick answer finds its call. The listeners
      // for started calls also run before the plug-in hears of it.
      pending.set(callId, call)
      signal.addEventListener('abort', cancel, { once: true })
      startTimer(call)
      started.call(call)
      const message: GhostToolMessage = { type: 'tool-call', tool, args, callId }
      if (!runtime.send(ghostKey, message)) {
        call.settle(refuse('UNAVAILABLE', 'The plug-in is not running, or the arguments are too long for it.'))
      }
    })
  }

  /** The call of this message, or why it isn't the plug-in's to speak about. */
  function callOf({ ghost, message }: GhostSlotRequest, shape: string): Pending | { readonly reason: string } {
    if (typeof message.callId !== 'string') return { reason: shape }
    const call = pending.get(message.callId)
    if (!call) return { reason: '卷子不存在或已过期' }
    if (call.ghostKey === ghost.key) return call
    const facts = { callId: call.callId, expected: call.ghostKey, actual: ghost.key }
    log.warn('ghost tool result identity mismatch', facts)
    return { reason: '不是你的卷子' }
  }

  slots.add('tool-progress', (request) => {
    const call = callOf(request, 'tool-progress 载荷形状不合法')
    if ('reason' in call) return { accepted: false, reason: call.reason }
    startTimer(call)
    return { accepted: true }
  })

  slots.add('tool-result', (request) => {
    const shape = 'tool-result 载荷形状不合法'
    const { ok, result, errorCode, message } = request.message
    // Checked before the call is looked up, so a malformed answer doesn't use the call up and the
    // plug-in can still send a proper one.
    if (typeof ok !== 'boolean') return { accepted: false, reason: shape }
    const call = callOf(request, shape)
    if ('reason' in call) return { accepted: false, reason: call.reason }
    const text = typeof message === 'string' ? message.slice(0, MAX_FAILURE_CHARS) : '插件执行失败'
    call.settle(ok ? { ok, result: result ?? null } : refuse(errorCodeOf(errorCode), text))
    return { accepted: true }
  })

  // What it was asked went with its page.
  const stopWatching = runtime.onStateChanged((key, state) => {
    if (state === 'running' || state === 'starting') return
    const reason = refuse('UNAVAILABLE', 'The plug-in ended before it had answered.')
    // Settling takes calls out of the map, so the loop goes over a copy. Calls of other plug-ins
    // stay open.
    for (const call of [...pending.values()]) if (call.ghostKey === key) call.settle(reason)
  })

  return {
    // Refusals come back as results, in order: plug-in missing or off, tool unknown, already
    // cancelled. Only then is the plug-in spawned.
    async callGhostTool(call) {
      const ghost = installed.find(call.ghostKey)
      if (!ghost?.enabled) return refuse('GHOST_NOT_FOUND', 'The plug-in is not installed, or off.')
      const { id, tools = [] } = ghost.manifest
      if (!tools.some(({ name }) => name === call.tool)) {
        return refuse('TOOL_NOT_FOUND', toolNotFoundMessage(id, call.tool, tools))
      }
      const signal = AbortSignal.any([ending.signal, ...(call.signal ? [call.signal] : [])])
      if (signal.aborted) return CANCELLED
      // Lets a cancelled caller go while the plug-in is still starting. Only the waiting ends, as
      // spawn isn't given the signal.
      const cancelled = new Promise<typeof CANCELLED>((resolve) => {
        signal.addEventListener('abort', () => resolve(CANCELLED), { once: true })
      })
      const spawned = await Promise.race([runtime.spawn(call.ghostKey), cancelled])
      // Needed even when spawn won the race: an abort that has already happened would not fire the
      // listener that ask adds, and the call would run on uncancelled.
      if (signal.aborted) return CANCELLED
      if (!spawned.ok) return refuse('UNAVAILABLE', 'reason' in spawned ? spawned.reason : spawned.message)
      return ask(call, signal)
    },
    findPending(ghostKey, callId) {
      const call = typeof callId === 'string' ? pending.get(callId) : undefined
      return call?.ghostKey === ghostKey ? call : undefined
    },
    isBusy: (ghostKey) => [...pending.values()].some((call) => call.ghostKey === ghostKey),
    onStarted: (listener) => started.add(listener),
    // Stops the clock of a call while somebody works for it. The function returned must be called
    // to start it again; undefined means that this plug-in has no such open call.
    hold(ghostKey, callId) {
      const call = pending.get(callId)
      if (call?.ghostKey !== ghostKey) return undefined
      call.holders++
      clearTimeout(call.timer)
      // Makes a second release harmless. Otherwise one holder could count down twice and start the
      // clock while another still holds the call.
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        call.holders--
        // A call may have settled while it was held, and must not get a new timer. With other
        // holders left, startTimer itself sets none.
        if (pending.has(callId)) startTimer(call)
      }
    },
    dispose() {
      // Settles the open calls as cancelled through their abort listeners, and makes later calls
      // to installed tools return CANCELLED.
      ending.abort()
      stopWatching()
      started.clear()
    },
  }
}

/** For the agent, so that it calls the right one next. */
export function toolNotFoundMessage(ghostId: string, tool: string, tools: readonly GhostTool[]): string {
  const names = tools.map(({ name }) => name)
  if (!names.includes('call_tool')) {
    return `插件 ${ghostId} 没有工具 ${tool};可用工具: ${names.join(', ') || '(未声明任何工具)'}`
  }
  // With call_tool in the manifest, the missing name is probably an operation below it, so the
  // agent gets the call to make, with that name filled in.
  const form = `ghost_call({ghost_id:"${ghostId}",tool:"call_tool",args:{name:"${tool}",args:{...}}})`
  return `插件 ${ghostId} 没有名为 ${tool} 的顶层工具——它采用二级分派:具体操作经 call_tool 下发,正确形态 ${form};操作名与参数先调 list_tools 查询。不要据此判定插件缺少该能力。`
}
