import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import type { Clock } from '../../foundation/clock'
import type { ToolLoopMonitorFactory } from '../session/turnControl'
import { ToolLoopGuard } from './toolLoopGuard'

interface OpenCall {
  readonly toolName: string
  readonly input: Readonly<Record<string, unknown>>
  readonly startedAt: number
  readonly guard: ToolLoopGuard
}

/** Ends turns whose agent calls tools in a loop. Each subagent is watched by itself: they work side by side. */
export function createToolLoopMonitors(clock: Clock): ToolLoopMonitorFactory {
  return ({ onReviewedStop }) => {
    const guards = new Map<string, ToolLoopGuard>()
    const open = new Map<string, OpenCall>()
    let isOver = false
    const guardOf = (agentMeta: SessionEvent['agentMeta']) => {
      const agent = (agentMeta && parentToolUseIdOf(agentMeta)) ?? ''
      const guard = guards.get(agent) ?? new ToolLoopGuard()
      guards.set(agent, guard)
      return guard
    }
    return {
      observe({ type, data, agentMeta }) {
        if (isOver) return
        if (type === 'tool_use' && data.toolUseId && data.runtimeActivity !== 'snapshot') {
          const { toolName, input } = data
          open.set(data.toolUseId, { toolName, input, startedAt: clock.now(), guard: guardOf(agentMeta) })
        }
        if (type !== 'tool_result_full') return
        const call = open.get(data.toolUseId)
        open.delete(data.toolUseId)
        const loop = call?.guard.observe({
          ...call,
          output: data.fullText,
          durationMs: clock.now() - call.startedAt,
        })
        if (!loop) return
        isOver = true
        onReviewedStop(loop)
      },
      dispose() {
        isOver = true
      },
    }
  }
}
