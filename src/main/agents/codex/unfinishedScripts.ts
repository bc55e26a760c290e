import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { Turn } from '../shared/turn'
import type { AgentTurns } from '../shared/turns'
import { findRecord, readTail } from './recovery'
import type { CodexInput, CodexThread } from './thread'

export interface UnfinishedScriptsOptions {
  readonly turns: AgentTurns<CodexInput>
  readonly log: Logger
  readonly hasOpenTools: () => boolean
  readonly connection: () => CodexThread | undefined
  readonly send: (text: string) => void
}

const MAX_REMINDERS = 5
/** As much of the thread's record is looked through. */
const MAX_RECORD_BYTES = 1024 * 1024

/**
 * The models of Codex run their tools from scripts, and go on thinking while a script runs. One that forgets its script
 * ends the turn in the middle of the work: without a turn, no further tool of the script runs.
 */
export class UnfinishedScripts {
  readonly #options: UnfinishedScriptsOptions
  readonly #reminders = new WeakMap<Turn<CodexInput>, number>()

  constructor(options: UnfinishedScriptsOptions) {
    this.#options = options
  }

  /** False when there can be none. */
  begin(): boolean {
    const { turns, hasOpenTools } = this.#options
    const turn = turns.current
    // One that was reminded may have had the script go on, and forgotten it again.
    if (!turn || turn.hasWaitingInput || !(hasOpenTools() || this.#reminders.has(turn))) return false
    void this.#remind(turn)
    return true
  }

  async #remind(turn: Turn<CodexInput>): Promise<void> {
    const { turns, log, connection, send } = this.#options
    const count = this.#reminders.get(turn) ?? 0
    const cells = await this.#findCells(count + 1).catch((error) => {
      log.warn('nobody can tell whether a script of Codex still runs', { error: errorText(error) })
      return []
    })
    // Codex may have begun another turn meanwhile.
    if (turns.current !== turn || connection()?.turnId) return
    const isForgotten = cells.length > 0 && !turn.isCancelled
    if (isForgotten && !turn.hasWaitingInput && count < MAX_REMINDERS) {
      this.#reminders.set(turn, count + 1)
      log.info('Codex has ended its turn before its script', { cells })
      return send(formatYieldContinuationPrompt(cells))
    }
    turn.heldEnd = () => turns.finish(turn, isForgotten ? NOT_AWAITED : undefined)
    turns.endWhenNothingWaits(turn)
  }

  /** Nothing but the record tells of scripts. */
  async #findCells(turnCount: number): Promise<readonly string[]> {
    const thread = this.#options.connection()
    const record = thread && (await findRecord(thread.host, thread.id))
    return record ? findRunningCells(await readTail(record, MAX_RECORD_BYTES), turnCount) : []
  }
}

const NOT_AWAITED = {
  message: 'Codex did not wait for what a script of its own brings. Ask it to go on.',
  reason: 'yield-continuation-not-retrieved',
}

/** The scripts that the last turns have left running, by the ids that the model knows them by. */
function findRunningCells(record: string, turnCount: number): readonly string[] {
  const entries = record.split('\n').flatMap((line): readonly JsonRecord[] => {
    const { payload } = parseJsonRecord(line) ?? {}
    return isRecord(payload) ? [payload] : []
  })
  const begun = entries.flatMap(({ type }, index) => (type === 'task_started' ? index : []))
  const running = new Set<string>()
  const waits = new Map<unknown, string>()
  for (const { type, name, call_id: callId, arguments: input, output } of entries.slice(begun.at(-turnCount) ?? 0)) {
    if (type === 'function_call' && name === 'wait') {
      const cell = textOf(parseJsonRecord(textOf(input) ?? '')?.cell_id)
      if (cell) waits.set(callId, cell)
    }
    if (type !== 'function_call_output' && type !== 'custom_tool_call_output') continue
    running.delete(waits.get(callId) ?? '')
    const [, cell] = /^Script running with cell ID (\S+)/.exec(textOfOutput(output)) ?? []
    if (cell) running.add(cell)
  }
  return [...running]
}

function textOfOutput(output: unknown): string {
  const [first] = Array.isArray(output) ? (output as readonly JsonRecord[]) : [{ text: output }]
  return textOf(first?.text) ?? ''
}

const formatYieldContinuationPrompt = (cells: readonly string[]): string =>
  [
    'A foreground exec cell was reported running; its completion has not been confirmed.',
    'Wait for every listed cell and finish the original user request. Do not start a new task.',
    'If waiting fails, report the actual error without assuming the command was lost. Do not rerun the command.',
    ...(cells.length === 1
      ? [`Wait for cell ID ${cells[0]}.`]
      : ['Wait for:', ...cells.map((cell) => `- cell ID ${cell}`)]),
  ].join('\n')
