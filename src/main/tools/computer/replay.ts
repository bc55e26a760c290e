import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { errorCode } from '../../foundation/errorCode'
import { computerResultOutcome } from './outcome'
import { BLANKED, type RecordedAction, rowOf } from './recording'
import { COMPUTER_TOOLS, type ComputerToolName } from './toolTable'
import type { WindowCalls } from './windowCalls'

/** What the driver writes down, and what may be done again without being looked at one by one. */
const REPLAYED = [
  'click',
  'double_click',
  'right_click',
  'drag',
  'scroll',
  'type_text',
  'set_value',
  'press_key',
  'hotkey',
] as const satisfies readonly ComputerToolName[]

const PASSWORD_HERE = 'A password is typed here. Ask the user to type it in that window.'

interface ReplayTarget {
  readonly pid?: unknown
  readonly window_id?: unknown
}

/** Repeats recorded actions one after the other, up to the first that can't be repeated. */
export async function replay(
  actions: readonly RecordedAction[],
  target: ReplayTarget,
  calls: Pick<WindowCalls, 'look' | 'act' | 'type'>,
  signal: AbortSignal,
): Promise<JsonRecord> {
  const done: string[] = []
  const stopAt = ({ step }: RecordedAction, code: string, message: string) => ({
    ok: false,
    code,
    message,
    done,
    stopped_at: step,
    next_step: actions[done.length + 1]?.step,
  })
  for (const action of actions) {
    if (signal.aborted) throw new DOMException('Replay cancelled', 'AbortError')
    if (isLeftToUser(action)) return stopAt(action, 'USER_INPUT_NEEDED', PASSWORD_HERE)
    const tool = REPLAYED.find((known) => known === action.tool)
    if (!tool) return stopAt(action, 'NOT_REPLAYABLE', `"${action.tool}" can't be repeated.`)
    const args = await aimAnew(action, target, calls)
    if (!args) return stopAt(action, 'ELEMENT_NOT_FOUND', 'What was used here is not in the window now.')
    const parsed = z.object(COMPUTER_TOOLS[tool].inputShape).safeParse(args)
    if (!parsed.success) return stopAt(action, 'NOT_REPLAYABLE', 'The recorded action is not complete.')
    const repeating = tool === 'type_text' ? calls.type(parsed.data) : calls.act(tool, parsed.data)
    const answer = await repeating.catch((error) => {
      if (errorCode(error) !== 'SECURE_INPUT') throw error
    })
    if (!answer) return stopAt(action, 'USER_INPUT_NEEDED', PASSWORD_HERE)
    const { ok, errorCode: code = '' } = computerResultOutcome(tool, answer.data)
    if (!ok) return stopAt(action, code, textOf(answer.data.message) ?? 'The driver has refused this.')
    done.push(action.step)
  }
  return { done }
}

/** There the user types, and the replay goes on behind it. */
const isLeftToUser = ({ args }: RecordedAction): boolean => Object.values(args).includes(BLANKED)

/** The same thing in the window as it is now. */
async function aimAnew(
  action: RecordedAction,
  { pid, window_id }: ReplayTarget,
  { look }: Pick<WindowCalls, 'look'>,
): Promise<JsonRecord | undefined> {
  const args = { ...action.args, ...(pid !== undefined && { pid }), ...(window_id !== undefined && { window_id }) }
  if (action.args.element_token === undefined) return args
  const place = { pid: args.pid, window_id: args.window_id }
  const { data } = await look({ ...place, capture_mode: 'ax', max_elements: 5000 })
  const token = findAgain(action, data)
  return token === undefined ? undefined : { ...args, element_token: token }
}

/** What stands in a row besides the numbers, which each look gives anew. */
const wordsOf = (row: string): string => row.trim().replace(/^- \[\d+\] /, '')
const kindOf = (row: string): string => wordsOf(row).split(' "', 1)[0] ?? ''
const numberOf = (row: string): string | undefined => /\[(\d+)\]/.exec(row)?.[1]

/** Finds in a new look at a window what was used in an old one. A field may hold other words by now. */
export function findAgain(action: Pick<RecordedAction, 'args' | 'tree'>, now: JsonRecord): string | undefined {
  const before = rowOf(action.tree, action.args.element_token)
  const snapshot = textOf(now.snapshot_id)
  if (!before || !snapshot) return undefined
  const rows = (textOf(now.tree_markdown) ?? '').split('\n').filter((row) => /^\s*- \[\d+\] /.test(row))
  const same = rows.filter((row) => wordsOf(row) === wordsOf(before))
  const inPlace = rows.find((row) => numberOf(row) === numberOf(before) && kindOf(row) === kindOf(before))
  const found = same.length === 1 ? same[0] : inPlace
  return found && `${snapshot}:${numberOf(found)}`
}
