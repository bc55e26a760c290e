import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { isRecord, type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'

const MAX_ACTION_BYTES = 1024 * 1024
const READ_BYTES = 64 * 1024
const MAX_STEPS = 2_000

/** Stands where somebody has typed a secret. */
export const BLANKED = '[left out: it went into a password field]'

/** One thing that an agent did, as the driver has written it down. */
export interface RecordedAction {
  readonly step: string
  readonly tool: string
  readonly args: JsonRecord
  /** How the window looked before it: a line for each thing, with its number. */
  readonly tree: string
}

/** Reads no more than an action may have. */
export async function readRecordedAction(
  file: Pick<fs.FileHandle, 'read'>,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<{ readonly text: string; readonly bytes: number }> {
  const pieces: Buffer[] = []
  let bytes = 0
  while (bytes <= maxBytes) {
    if (signal?.aborted) throw new DOMException('Replay cancelled', 'AbortError')
    const wanted = Math.min(READ_BYTES, maxBytes + 1 - bytes)
    const { bytesRead, buffer } = await file.read(Buffer.alloc(wanted), 0, wanted, bytes)
    if (!bytesRead) break
    pieces.push(buffer.subarray(0, bytesRead))
    bytes += bytesRead
  }
  if (bytes > maxBytes) throw new Error('Recorded action exceeds the per-action byte limit.')
  return { text: Buffer.concat(pieces).toString('utf8'), bytes }
}

async function readRecord(file: string, signal?: AbortSignal): Promise<JsonRecord | undefined> {
  // A link could lead out of the folder that was allowed.
  const handle = await fs.open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)).catch(() => undefined)
  if (!handle) return undefined
  try {
    return parseJsonRecord((await readRecordedAction(handle, MAX_ACTION_BYTES, signal)).text)
  } finally {
    await handle.close()
  }
}

export async function readTrajectory(folder: string, signal?: AbortSignal): Promise<readonly RecordedAction[]> {
  const steps = await listSteps(folder)
  const actions: RecordedAction[] = []
  for (const step of steps) {
    const action = await readRecord(path.join(folder, step, 'action.json'), signal)
    if (!action || typeof action.tool !== 'string' || !isRecord(action.arguments)) continue
    const { session: _, cursor_id: __, ...args } = action.arguments
    const before = await readRecord(path.join(folder, step, 'before_state.json'), signal).catch(() => undefined)
    actions.push({ step, tool: action.tool, args, tree: textOf(before?.tree_markdown) ?? '' })
  }
  return actions
}

async function listSteps(folder: string): Promise<readonly string[]> {
  const entries = await fs.readdir(folder, { withFileTypes: true })
  const steps = entries.filter((entry) => entry.isDirectory() && /^turn-\d{1,9}$/.test(entry.name))
  return steps
    .map(({ name }) => name)
    .sort()
    .slice(0, MAX_STEPS)
}

/**
 * The driver writes down what was typed. Whatever went into a password field, or may have, is taken out again; of a
 * recording that goes on, from its `latest` steps.
 */
export async function blankSecrets(folder: string, latest = MAX_STEPS): Promise<void> {
  const steps = await listSteps(folder).catch(() => [])
  for (const step of steps.slice(-latest)) {
    const file = path.join(folder, step, 'action.json')
    const action = await readRecord(file).catch(() => undefined)
    const args = recordOf(action?.arguments)
    const fields = ['text', 'value', 'key', 'keys'].filter((name) => args[name] !== undefined)
    if (!action || !fields.length || fields.every((name) => args[name] === BLANKED)) continue
    const before = await readRecord(path.join(folder, step, 'before_state.json')).catch(() => undefined)
    if (!mayBeSecret(args.element_token, textOf(before?.tree_markdown))) continue
    const blanked = Object.fromEntries(fields.map((name) => [name, BLANKED]))
    const told = { ...action, arguments: { ...args, ...blanked }, result_summary: BLANKED }
    atomicWriteFileSync(file, JSON.stringify(told, null, 2))
  }
}

const PASSWORD_ROW = /^\s*- (?:\[\d+\] )?(?:password text|secure text field|AXSecureTextField|PasswordBox)/im

/** Without a named field the text went to whatever had the keyboard. */
function mayBeSecret(token: unknown, tree: string | undefined): boolean {
  if (tree === undefined) return true
  const row = rowOf(tree, token)
  return PASSWORD_ROW.test(row ?? tree)
}

/** The line of what a token names. */
export function rowOf(tree: string, token: unknown): string | undefined {
  const index = typeof token === 'string' ? token.slice(token.indexOf(':') + 1) : undefined
  return index === undefined ? undefined : tree.split('\n').find((line) => line.trimStart().startsWith(`- [${index}] `))
}
