import { isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { textOf } from '@marnu/maker-shared/records'
import type { LiveSession } from '../../engine'

/** What an agent did while it had a skill in mind. */
export interface Work {
  readonly toolCalls: number
  /** The same call again. */
  readonly repeatedCalls: number
  readonly commands: number
  readonly failedCommands: number
}

export interface UsedSkill {
  readonly name: string
  readonly work: Work
}

const NOTHING: Work = { toolCalls: 0, repeatedCalls: 0, commands: 0, failedCommands: 0 }
const MAX_REMEMBERED_CALLS = 1000
const MAX_CALL_CHARS = 1000
const READ_SKILL = /(?<![\w-])([\w-]{1,100})[\\/]{1,4}SKILL\.md\b/gi

/** One turn: all that was done in it, and how much of that before each skill came into it. */
class Turn {
  readonly #begunAt = new Map<string, Work>()
  readonly #known = new Set<string>()
  readonly #commands = new Set<string>()
  #done = NOTHING

  noteCall(toolName: string, input: Readonly<Record<string, unknown>>, toolUseId: string | undefined): void {
    const skills = skillsIn(toolName, input)
    if (skills.length) {
      for (const name of skills) if (!this.#begunAt.has(name)) this.#begunAt.set(name, this.#done)
      return
    }
    const call = `${toolName} ${JSON.stringify(input)}`.slice(0, MAX_CALL_CHARS)
    const isCommand = typeof input.command === 'string'
    const { toolCalls, repeatedCalls, commands, failedCommands } = this.#done
    this.#done = {
      toolCalls: toolCalls + 1,
      repeatedCalls: repeatedCalls + Number(this.#known.has(call)),
      commands: commands + Number(isCommand),
      failedCommands,
    }
    if (this.#known.size < MAX_REMEMBERED_CALLS) this.#known.add(call)
    if (isCommand && toolUseId) this.#commands.add(toolUseId)
  }

  noteFailure(toolUseId: string): void {
    const failedCommands = this.#done.failedCommands + Number(this.#commands.delete(toolUseId))
    this.#done = { ...this.#done, failedCommands }
  }

  /** The user may have begun the turn with one of them. */
  used(called: string | undefined): readonly UsedSkill[] {
    const begunAt = new Map(this.#begunAt)
    if (called) begunAt.set(called, NOTHING)
    return [...begunAt].map(([name, before]) => ({ name, work: workSince(before, this.#done) }))
  }
}

/** Watches which skills agents use in a turn, and what they do then. `onTurnEnd` gets what finds out once it has ended. */
export class SkillRecorder {
  readonly #turns = new Map<string, Turn>()
  readonly #onTurnEnd: (session: LiveSession, used: Turn['used']) => void

  constructor(onTurnEnd: (session: LiveSession, used: Turn['used']) => void) {
    this.#onTurnEnd = onTurnEnd
  }

  noteEvent(session: LiveSession, event: SessionEvent): void {
    const { id } = session
    if (event.type === 'tool_use') {
      const { toolName, input, toolUseId, runtimeActivity } = event.data
      if (runtimeActivity) return
      const turn = this.#turns.get(id) ?? new Turn()
      this.#turns.set(id, turn)
      turn.noteCall(toolName, input, toolUseId)
    } else if (event.type === 'tool_result_full') {
      if (event.data.isError) this.#turns.get(id)?.noteFailure(event.data.toolUseId)
    } else if ((event.type === 'done' || event.type === 'error') && isTerminalTurnEvent(event)) {
      const turn = this.#turns.get(id) ?? new Turn()
      this.#turns.delete(id)
      this.#onTurnEnd(session, (called) => turn.used(called))
    }
  }
}

/** An agent calls a skill by its name, or reads its file. */
function skillsIn(toolName: string, input: Readonly<Record<string, unknown>>): readonly string[] {
  // Claude Code puts the name of the plug-in before it.
  if (toolName === 'Skill') return [textOf(input.skill)?.replace(/^.*:/, '') ?? ''].filter(Boolean)
  const places = [input.file_path, input.path, input.command].map((value) => textOf(value) ?? '')
  return places.flatMap((text) => [...text.matchAll(READ_SKILL)].flatMap(([, name]) => name ?? []))
}

const workSince = (before: Work, now: Work): Work => ({
  toolCalls: now.toolCalls - before.toolCalls,
  repeatedCalls: now.repeatedCalls - before.repeatedCalls,
  commands: now.commands - before.commands,
  failedCommands: now.failedCommands - before.failedCommands,
})
