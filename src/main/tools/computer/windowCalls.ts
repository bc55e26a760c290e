/*
 * Passes an agent's looks, clicks and typing on to the driver, and keeps the agent's element
 * tokens usable meanwhile. A look with a tree starts a new snapshot for the session, pid and
 * window. Typing may take a further look of its own, whose names join that same snapshot. Before
 * an action the agent's token is exchanged for the newest one of the same element; a token that
 * can't be matched goes to the driver as it came.
 */
import { type JsonRecord, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import {
  computerResultOutcome,
  isUnavailableWindowObservation,
  readDriverResult,
  readDriverSnapshotId,
} from './outcome'
import { elementOf, type WindowSnapshot, type WindowSnapshots } from './snapshots'
import { completeTyped } from './typedText'
import type { CallDriver } from './types'

/** What an agent gets of a call: the driver's answer as a record, and its pictures. */
export interface CallAnswer {
  readonly data: JsonRecord
  readonly pictures?: readonly { readonly type: 'image'; readonly data: string; readonly mimeType: string }[]
}

/** Looks at windows and types into them for one conversation. */
export function createWindowCalls(call: CallDriver, snapshots: WindowSnapshots, sessionId: string) {
  async function forward(tool: string, args: JsonRecord): Promise<CallAnswer> {
    const result = await call(tool, args)
    const pictures = result.content.flatMap((item) => (item.type === 'image' ? [item] : []))
    return { data: readDriverResult(result), ...(pictures.length && { pictures }) }
  }

  /** With the latest name of what the arguments name. */
  function upToDate(args: JsonRecord): JsonRecord {
    // If the agent holds "a:3" and a later look "b" has index 3 with the same role and position,
    // the token from "b" is sent.
    const element = elementOf(snapshots.find(sessionId, args.pid, args.window_id), args.element_token)
    return element ? { ...args, element_token: element.element_token } : args
  }

  async function look(args: JsonRecord): Promise<CallAnswer> {
    const { capture_mode: mode, include_screenshot: wanted, ...rest } = args
    // A boolean include_screenshot wins over the mode. Without one, only "ax" leaves the picture
    // out.
    const withPicture = typeof wanted === 'boolean' ? wanted : mode !== 'ax'
    const withTree = mode !== 'vision'
    // With "vision" there is no tree, so the picture comes even if include_screenshot is false.
    // Otherwise the answer would hold neither.
    const { data, pictures } = await forward('get_window_state', {
      ...rest,
      include_screenshot: withPicture || !withTree,
      include_accessibility_tree: withTree,
      ...(withTree && { tree_format: 'both' }),
    })
    if (isUnavailableWindowObservation(data, args)) {
      const message =
        textOf(data.message) ?? textOf(data.degraded_reason) ?? 'The window shows nothing that can be read.'
      return { data: { ...data, ok: false, message } }
    }
    // A look without a tree names no elements, so it must not replace the snapshot: the tokens
    // from before go on being found.
    if (withTree && computerResultOutcome('get_window_state', data).ok) note(args, data)
    // The list of elements has served the snapshot by now, and the agent isn't sent it.
    const { elements: _, ...told } = data
    return { data: told, ...(pictures && { pictures }) }
  }

  function note({ pid, window_id: windowId }: JsonRecord, data: JsonRecord): void {
    if (typeof pid !== 'number' || typeof windowId !== 'number') return
    const snapshot = snapshots.record(sessionId, pid, windowId, data)
    noteNames(snapshot, data)
  }

  function noteNames(snapshot: WindowSnapshot, data: JsonRecord): void {
    const driverId = readDriverSnapshotId(data)
    if (!driverId) return
    snapshots.registerAlias(snapshot, driverId)
    snapshots.recordElements(snapshot, data.elements)
  }

  /** A look of ours, which leaves the agent's names as they are. */
  async function lookAside({ pid, window_id: windowId }: JsonRecord): Promise<void> {
    const snapshot = snapshots.find(sessionId, pid, windowId)
    const args = { pid, window_id: windowId, include_screenshot: false, tree_format: 'elements', max_elements: 5000 }
    const { data } = await forward('get_window_state', args)
    if (snapshot) noteNames(snapshot, data)
  }

  // Types, then reads the field again to see whether all has come. With "ab" in the field and "né"
  // typed, a field that now holds "abn" gets "abné" through set_value. If it holds "abné", nothing
  // is missing and the effect is confirmed.
  async function type(args: JsonRecord): Promise<CallAnswer> {
    const { pid, window_id, element_token: token, text } = args
    // Called anew each time, because the look aside gives the same field another token and value.
    const find = () => elementOf(snapshots.find(sessionId, pid, window_id), token)
    const field = find()
    const answer = await forward('type_text', upToDate(args))
    if (!field || typeof text !== 'string' || !computerResultOutcome('type_text', answer.data).ok) return answer
    // The value as last recorded, before this typing. A field without one counts as empty.
    const before = textOf(field.value) ?? ''
    await lookAside(args)
    const after = textOf(find()?.value)
    if (after === undefined) return answer
    const whole = completeTyped(before, after, text)
    const confirmed = { ...answer, data: { ...answer.data, effect: 'confirmed', value: whole ?? after } }
    // completeTyped also gives nothing when it can't tell, so the typing is confirmed only if the
    // field holds the text.
    if (whole === undefined) return after.includes(text) ? confirmed : { data: { ...answer.data, value: after } }
    // set_value replaces all that stands in the field, so it gets the whole value and not just the
    // missing end.
    const { data } = await forward('set_value', { pid, window_id, element_token: find()?.element_token, value: whole })
    return computerResultOutcome('set_value', data).ok ? confirmed : { data: { ...answer.data, value: after } }
  }

  /** What the window is called at which the agent hasn't looked yet. */
  async function findNames({ pid, window_id }: JsonRecord): Promise<Pick<WindowSnapshot, 'appName' | 'title'>> {
    const { windows } = pid === undefined ? {} : (await forward('list_windows', { pid })).data
    const ofProgram = recordsIn(windows).filter((one) => one.pid === pid)
    const found = ofProgram.find((one) => window_id === undefined || one.window_id === window_id)
    // If no window matches, the program's first one still gives the app name, but its title would
    // be that of another window.
    return { appName: textOf((found ?? ofProgram[0])?.app_name), title: textOf(found?.title) }
  }

  return {
    look,
    type,
    act: (tool: string, args: JsonRecord) => forward(tool, upToDate(args)),
    /** What the user reads of what an agent is about to touch. */
    async describe(args: JsonRecord): Promise<{ readonly program: string; readonly shown: JsonRecord }> {
      const { pid, window_id, element_token: token, ...rest } = args
      const snapshot = snapshots.find(sessionId, pid, window_id)
      const { role, label } = recordOf(elementOf(snapshot, token))
      const { appName, title } = snapshot?.appName ? snapshot : await findNames(args)
      const program = appName ?? (pid === undefined ? '' : `pid ${pid}`)
      const element = [role, label].filter(Boolean).join(': ') || token
      const shown = {
        ...(program && { program }),
        ...(title && { window: title }),
        ...(element !== undefined && { element }),
        ...rest,
      }
      return { program, shown }
    },
  }
}

export type WindowCalls = ReturnType<typeof createWindowCalls>
