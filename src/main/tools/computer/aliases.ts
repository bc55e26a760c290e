/*
 * Rewrites arguments that agents give under another name into the ones the tools take. An alias
 * that agrees with the proper argument is folded into it. If the two contradict each other, the
 * arguments stay as they came and a conflict is returned, which `compatibilityAliasConflictError`
 * turns into a tool error.
 */
import type { JsonRecord } from '@marnu/maker-shared/records'
import * as z from 'zod'
import type { ToolResult } from '../framework'

/** Two names of one argument that say different things. */
export interface AliasConflict {
  readonly alias: string
  readonly canonical: string
  readonly aliasValue: unknown
  readonly canonicalValue: unknown
}

interface NormalizedArgs {
  readonly args: JsonRecord
  readonly conflict?: AliasConflict
}

/** Agents know some arguments by other names. */
export function normalizeCompatibilityArgs(tool: string, args: JsonRecord): NormalizedArgs {
  if (tool === 'list_windows' && typeof args.app === 'string') {
    const { app, ...rest } = args
    const { process_name: name } = args
    // `app` is dropped when it adds nothing: `{ app: 'Safari' }` becomes `{ process_name: 'Safari'
    // }`, and so does a call that gives both with the same value.
    if (name === undefined || name === app) return { args: { ...rest, process_name: app } }
    if (typeof name !== 'string') return { args: { ...args } }
    const conflict = { alias: 'app', canonical: 'process_name', aliasValue: app, canonicalValue: name }
    return { args: { ...args }, conflict }
  }
  if (tool === 'get_window_state' && args.screenshot === true) {
    const { screenshot, ...rest } = args
    const { capture_mode: mode } = args
    if (mode === undefined || mode === 'vision') return { args: { ...rest, capture_mode: 'vision' } }
    // A mode that is none of the three known ones is no conflict of names, so the arguments go on
    // unchanged, `screenshot` included.
    if (mode !== 'som' && mode !== 'ax') return { args: { ...args } }
    const conflict = { alias: 'screenshot', canonical: 'capture_mode', aliasValue: screenshot, canonicalValue: mode }
    return { args: { ...args }, conflict }
  }
  return { args: { ...args } }
}

export function compatibilityAliasConflictError(
  tool: string,
  inputShape: z.ZodRawShape,
  { alias, canonical, aliasValue, canonicalValue }: AliasConflict,
): ToolResult {
  const message = `Compatibility alias ${alias} conflicts with ${canonical}; use only ${canonical}.`
  const error = { path: [alias], message, alias_value: aliasValue, canonical_value: canonicalValue }
  // The tool's whole input schema goes along, so that an agent can mend its call from the error
  // alone.
  const schema = z.toJSONSchema(z.object(inputShape))
  const payload = { ok: false, errorCode: 'INVALID_ARGS', data: { tool, message, validation_errors: [error], schema } }
  return { isError: true, content: [{ type: 'text', text: JSON.stringify(payload) }] }
}
