/*
 * Watches the tool calls of a turn and stops it when they form a loop that a review doesn't
 * excuse. A tool use opens a call and its full result closes it; the finished call joins the
 * agent's recent evidence and goes to that agent's guard. A detected loop is reviewed in the
 * background while events keep arriving. One abort signal, shared by stopping and disposal, ends
 * observation and tells a pending review to give up.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import type { Clock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { ToolLoopDetection, ToolLoopMonitorFactory } from '../session/turnControl'
import type { ToolLoopEvidence } from './loopEvidence'
import { ToolLoopGuard } from './toolLoopGuard'

/** Whether a turn gets anywhere although its calls look like a loop. */
export type ReviewToolLoop = (
  loop: ToolLoopDetection & { readonly evidence: readonly ToolLoopEvidence[] },
  sessionId: string,
  signal: AbortSignal,
) => Promise<'continue' | 'stop'>

interface WatchedAgent {
  guard: ToolLoopGuard
  /** Its latest calls. */
  evidence: readonly ToolLoopEvidence[]
}

interface OpenCall {
  readonly toolName: string
  readonly input: Readonly<Record<string, unknown>>
  readonly startedAt: number
  readonly agent: WatchedAgent
}

const MAX_EVIDENCE = 8
const MAX_OUTPUT = 2000
/** Whoever goes round in circles after that is stopped without being looked at again. */
const MAX_REVIEWS = 3

/** Ends turns whose agent calls tools in a loop. Each subagent is watched by itself: they work side by side. */
export function createToolLoopMonitors(clock: Clock, review: ReviewToolLoop): ToolLoopMonitorFactory {
  return ({ context, onReviewedStop, logger }) => {
    const agents = new Map<string, WatchedAgent>()
    const open = new Map<string, OpenCall>()
    const end = new AbortController()
    let reviews = 0
    let isReviewing = false
    const agentOf = (agentMeta: SessionEvent['agentMeta']) => {
      // Events that name no parent tool use share the empty key, and with it one guard.
      const name = (agentMeta && parentToolUseIdOf(agentMeta)) ?? ''
      const agent = agents.get(name) ?? { guard: new ToolLoopGuard(), evidence: [] }
      agents.set(name, agent)
      return agent
    }
    const stop = (loop: ToolLoopDetection) => {
      if (end.signal.aborted) return
      // Aborting first makes the stop happen at most once, and not at all after `dispose`, even if
      // a review answers later.
      end.abort()
      onReviewedStop(loop)
    }
    const judge = async (loop: ToolLoopDetection, agent: WatchedAgent) => {
      reviews += 1
      isReviewing = true
      const suspected = { ...loop, evidence: agent.evidence }
      const decision = await review(suspected, context().sessionId, end.signal).catch((error) => {
        logger.warn('a tool loop could not be reviewed', { error: errorText(error) })
        // A review that fails counts as a decision to stop.
        return 'stop'
      })
      isReviewing = false
      // The new guard has seen none of the excused calls; the evidence stays for a later review.
      if (decision !== 'continue') stop(loop)
      else agent.guard = new ToolLoopGuard()
    }
    return {
      observe({ type, data, agentMeta }) {
        if (end.signal.aborted) return
        if (type === 'tool_use' && data.toolUseId && data.runtimeActivity !== 'snapshot') {
          const { toolName, input } = data
          open.set(data.toolUseId, { toolName, input, startedAt: clock.now(), agent: agentOf(agentMeta) })
        }
        if (type !== 'tool_result_full') return
        const call = open.get(data.toolUseId)
        open.delete(data.toolUseId)
        if (!call) return
        const { agent, toolName, input, startedAt } = call
        const { fullText: output, isError = false } = data
        const finishedAt = clock.now()
        const seen = { toolName, input, output: output.slice(0, MAX_OUTPUT), isError, startedAt, finishedAt }
        // `slice(-7)` keeps the last seven, so the new call makes eight at most.
        agent.evidence = [...agent.evidence.slice(1 - MAX_EVIDENCE), seen]
        // The guard gets the whole output, the evidence only its first 2000 characters.
        const loop = agent.guard.observe({ toolName, input, output, durationMs: finishedAt - startedAt })
        // One review runs at a time for all agents; a loop reported meanwhile is passed over,
        // though its guard still saw the call.
        if (!loop || isReviewing) return
        if (reviews < MAX_REVIEWS) void judge(loop, agent)
        else stop(loop)
      },
      dispose: () => end.abort(),
    }
  }
}
