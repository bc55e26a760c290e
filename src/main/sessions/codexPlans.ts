/*
 * Turns the events of a session into a stored plan, and the stored plan into a note for the next
 * input. noteEvent holds the plan of the running turn in memory and writes each change to the
 * session's row; tellBeforeInput reads the row and remembers its exact text, which the next answer
 * uses to clear it. Reads and writes share one queue, so a read sees what was noted before it.
 */
import { isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { extractPlanTodos, type PlanTodo } from '@marnu/maker-shared/plans'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { isAnswer } from '../engine'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'

// Codex loses sight of a plan when its turn ends early or its history is summed up. The last one is kept with the session,
// and Codex hears of it before its next input, until it has answered to that.

type PlanState = 'active' | 'interrupted' | 'sealed'

/**
 * A row that is still active although no turn runs was left by an app that ended midway; it is
 * described like an interrupted one.
 */
interface StoredPlan {
  readonly turnId: string
  readonly plan: readonly PlanTodo[]
  readonly state: PlanState
}

export interface CodexPlans {
  noteEvent(sessionId: string, event: SessionEvent): void
  /** What Codex should know of its last plan; nothing when there is none. */
  tellBeforeInput(sessionId: string): Promise<string | null>
}

const PLAN_PREFIX = 'plan:'

export function createCodexPlans(captureOwner: CaptureOwner): CodexPlans {
  const log = createLogger('codex-plans')
  const running = new Map<string, Omit<StoredPlan, 'state'>>()
  /** The stored plan that went out with the last input, by session. */
  const told = new Map<string, string>()
  const inOrder = createWorkQueue()

  /** One after the other, so that the end of a turn finds its plan. */
  function write(sessionId: string, act: (db: OwnerWork['db']) => Promise<unknown>): void {
    // Taken now and not when the queue gets there, so the write goes to the owner at the time of
    // the event.
    const owner = captureOwner()
    inOrder(() => act(owner.db)).catch((error) =>
      log.warn('the plan of a session could not be kept', { sessionId, error }),
    )
  }

  function keep(sessionId: string, plan: StoredPlan): void {
    const sql = "UPDATE sessions SET codex_plan_json = ? WHERE id = ? AND agent_kind = 'codex'"
    // An empty plan is one taken back, and NULL leaves nothing to tell.
    const text = plan.plan.length ? JSON.stringify(plan) : null
    write(sessionId, (db) => db.exec(sql, [text, sessionId]))
  }

  return {
    noteEvent(sessionId, event) {
      if (event.source !== 'codex') return
      const heard = isAnswer(event) ? told.get(sessionId) : undefined
      // Stands before the plan handling, so that the clearing is queued ahead of a plan that the
      // same event might bring.
      if (heard !== undefined) {
        told.delete(sessionId)
        // The comparison with the old text spares a plan that was stored after the note went out.
        const sql = 'UPDATE sessions SET codex_plan_json = NULL WHERE id = ? AND codex_plan_json = ?'
        write(sessionId, (db) => db.exec(sql, [sessionId, heard]))
      }
      if (event.type === 'tool_use' && event.data.toolName === 'update_plan') {
        const { toolUseId = '', input } = event.data
        if (!toolUseId.startsWith(PLAN_PREFIX)) return
        const plan = extractPlanTodos('update_plan', input) ?? []
        const known = { turnId: toolUseId.slice(PLAN_PREFIX.length), plan }
        running.set(sessionId, known)
        keep(sessionId, { ...known, state: 'active' })
      } else if (isTerminalTurnEvent(event) && event.turnScope !== 'background') {
        const ended = running.get(sessionId)
        running.delete(sessionId)
        if (!ended) return
        // A completed turn with one of two steps pending is interrupted, and so is a cancelled
        // turn with all steps done. An empty plan passes every(), but keep stores NULL for it
        // whatever the state.
        const isDone = event.type === 'done' && event.data.status === 'completed' && ended.plan.every(isCompleted)
        keep(sessionId, { ...ended, state: isDone ? 'sealed' : 'interrupted' })
      }
    },
    async tellBeforeInput(sessionId) {
      const { db } = captureOwner()
      const sql = "SELECT codex_plan_json AS plan FROM sessions WHERE id = ? AND agent_kind = 'codex'"
      const row = await inOrder(() => db.queryOne<{ plan: string | null }>(sql, [sessionId]))
      const stored = parsePlan(row?.plan)
      // Asked after the read, so a plan that came in meanwhile also holds the note back.
      if (!row?.plan || !stored || running.has(sessionId)) return null
      // The raw text is kept because the clearing compares it with the column. It is kept even
      // when there is nothing to describe, so the next answer clears that row too.
      told.set(sessionId, row.plan)
      return describePlan(stored)
    },
  }
}

const isCompleted = ({ status }: PlanTodo) => status === 'completed'

function parsePlan(text: string | null | undefined): StoredPlan | undefined {
  const { turnId, plan, state } = parseJsonRecord(text) ?? {}
  const todos = extractPlanTodos('update_plan', { plan })
  const isKnown = state === 'active' || state === 'interrupted' || state === 'sealed'
  return typeof turnId === 'string' && todos && isKnown ? { turnId, plan: todos, state } : undefined
}

function describePlan({ plan, state }: StoredPlan): string | null {
  const open = plan.filter((todo) => !isCompleted(todo))
  if (state === 'sealed') return 'All steps of your last plan are done. New work gets a new plan.'
  // Reached when a turn was cut short after its last step was done.
  if (!open.length) return null
  const steps = open.map(({ content }) => `- ${content}`).join('\n')
  return `Your last plan was left with ${open.length} of ${plan.length} steps open:\n${steps}\nGo on with them as far as the next message still wants them, and keep the plan up to date.`
}
