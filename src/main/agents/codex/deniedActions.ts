/*
 * Puts a denial by Codex' reviewer to the user as a permission request, and carries a yes back to
 * Codex. `ask` counts the open questions, and `hold` tells whether the turn must wait for them
 * once Codex is through. An allowed action is approved as a snake_case event and then asked for
 * again in words; otherwise the last answer finishes a turn that was held.
 */
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { displayCommandFromPosixShellWrapper } from '@marnu/maker-shared/toolCalls/shellWords'
import type { PendingInteractions } from '../shared/pendingInteractions'
import type { AgentTurns } from '../shared/turns'
import type { CodexInput } from './thread'
import { COMMAND_TOOL, FILE_TOOL } from './toolCalls'

export interface DeniedActionsOptions {
  readonly turns: AgentTurns<CodexInput>
  readonly interactions: PendingInteractions
  /** Tells Codex that the user allows what its reviewer has denied. */
  readonly approve: (threadId: string, event: unknown) => Promise<void>
  readonly send: (text: string) => void
}

/** What Codex' own reviewer denies, the user may allow all the same. Codex works on meanwhile, but the turn waits for the answer. */
export class DeniedActions {
  readonly #options: DeniedActionsOptions
  #open = 0
  /** Codex is through with the turn. */
  #isHolding = false

  constructor(options: DeniedActionsOptions) {
    this.#options = options
  }

  /** True when the turn has to wait. */
  hold(): boolean {
    // Judged anew at each call. With two questions open and the turn held, a first refusal leaves
    // the count at 1 and the turn waiting; the second brings it to 0 and finishes the turn.
    this.#isHolding = this.#open > 0
    return this.#isHolding
  }

  async ask(params: JsonRecord): Promise<void> {
    const { turns, interactions, approve, send } = this.#options
    const turn = turns.current
    if (!turn) return
    const request = toRequest(params)
    this.#open += 1
    const asked = interactions.ask(request)
    turns.awaitModel()
    // Not awaited: a question must not outlive its turn, however that ends.
    void turn.ended.then(() => interactions.dismiss(request.requestId, 'turn_ended'))
    const decision = await asked
    this.#open -= 1
    // The count is already lowered here, so a late answer neither touches a newer turn nor holds
    // it up.
    if (turns.current !== turn) return
    if (!turn.isCancelled && decision.kind === 'permission' && decision.behavior === 'allow') {
      // The approval gives Codex more to do, so a later refusal must not finish the turn until
      // `hold` is called again.
      this.#isHolding = false
      await approve(String(params.threadId), toEvent(params))
      send(`I allow what was refused. Do it now:\n${JSON.stringify(request.input)}`)
    } else if (this.#isHolding && !this.#open) {
      this.#isHolding = false
      turns.finish(turn)
    } else turns.awaitModel()
  }
}

/** What Codex' reviewer has judged, as the user would be asked for it. */
export function toRequest({ reviewId, targetItemId, action, review }: JsonRecord): PermissionRequest {
  const { type, command, cwd, files, ...others } = isRecord(action) ? action : {}
  const rationale = isRecord(review) ? textOf(review.rationale) : undefined
  const itemId = textOf(targetItemId)
  const more = {
    kind: 'permission' as const,
    requestId: `denied:${reviewId}`,
    ...(itemId && { toolUseId: itemId }),
    ...(rationale && { description: rationale, metadata: { reason: rationale } }),
  }
  if (type === 'command') {
    const given = String(command)
    const input = { command: displayCommandFromPosixShellWrapper(given) ?? given, cwd }
    return { ...more, toolName: COMMAND_TOOL, input, title: 'Allow Codex to run this command?' }
  }
  if (type === 'applyPatch' && Array.isArray(files)) {
    // Only the paths are taken from the action, so each file stands as an update with an empty
    // diff.
    const changes = files.map((path) => ({ path, kind: { type: 'update' }, diff: '' }))
    return { ...more, toolName: FILE_TOOL, input: { changes }, title: 'Allow Codex to change these files?' }
  }
  // An `applyPatch` without a list of files ends up here too.
  return { ...more, toolName: 'permissions', input: { type, ...others }, title: 'Allow Codex to do this?' }
}

/** The same record as Codex keeps it, which names everything otherwise than it tells it. */
function toEvent(params: JsonRecord) {
  // The fields of the review move to the top: `{ reviewId: 'r1', targetItemId: 'i1', review: {
  // rationale: 'x' } }` becomes `{ id: 'r1', target_item_id: 'i1', rationale: 'x' }`.
  const { reviewId: id, review, threadId: _thread, ...others } = params
  return withSnakeCase({ id, ...others, ...(isRecord(review) && review) })
}

/**
 * Keys change at every depth, but strings only directly under `type` or `source`: `applyPatch`
 * becomes `apply_patch`, while commands and paths stay as they are.
 */
function withSnakeCase(value: unknown, isName = false): unknown {
  if (typeof value === 'string') return isName ? toSnakeCase(value) : value
  if (Array.isArray(value)) return value.map((one) => withSnakeCase(one))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, one]) => [
      toSnakeCase(key),
      withSnakeCase(one, key === 'type' || key === 'source'),
    ]),
  )
}

const toSnakeCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
