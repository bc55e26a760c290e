import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText, objectsOf } from '../shared/json'
import { toolHolders, toolsOf } from '../shared/toolHolders'
import type { JsonObject } from '../types'
import { clampEffort } from './reasoningEffort'

const COMPACTION_UNAVAILABLE_NOTE =
  '[The earlier part of this conversation was shortened to a summary that only the former provider can read. If something from it is needed, look at the files, or ask the user.]'

/** GPT models can read it wherever they run. */
const readsCompaction = (model: unknown) => /(^|\/)(gpt-|codex)/i.test(String(model))

/** A summary of another provider becomes a note that it is missing, so that the model doesn't guess. */
export function withoutForeignCompaction(body: JsonObject): JsonObject {
  if (!objectsOf(body.input).some(isCompaction) || readsCompaction(body.model)) return body
  const content = [{ type: 'input_text', text: COMPACTION_UNAVAILABLE_NOTE }]
  return withList(body, 'input', (item) => (isCompaction(item) ? { type: 'message', role: 'user', content } : item))
}

const isCompaction = ({ type, encrypted_content: content }: JsonObject) =>
  (type === 'compaction' || type === 'compaction_summary') && isText(content)

/** Written by our translators for the services behind them, and nothing to anybody else. */
const PACKED = /^(marnu-|messages-thinking:)/

export function withoutPackedReasoning(body: JsonObject): JsonObject {
  const isPacked = (item: unknown): item is JsonObject =>
    isObject(item) && isText(item.encrypted_content) && PACKED.test(item.encrypted_content)
  if (!Array.isArray(body.input) || !body.input.some(isPacked)) return body
  const input = body.input.flatMap((item) => {
    if (!isPacked(item)) return [item]
    const { encrypted_content: _, ...shown } = item
    return objectsOf(shown.summary).length ? [shown] : []
  })
  return { ...body, input }
}

/** The asked effort, or the nearest that the model offers; none for a model that is known to take none. */
export function withOfferedEffort(body: JsonObject, offered: readonly string[] | undefined): JsonObject {
  const { reasoning } = body
  if (!offered || !isObject(reasoning) || !isText(reasoning.effort)) return body
  if (offered.length) {
    return withField(body, 'reasoning', withField(reasoning, 'effort', clampEffort(reasoning.effort, offered)))
  }
  const { effort: _, ...others } = reasoning
  return { ...body, reasoning: others }
}

/** Adds the tools that the service runs itself, unless the agent may only search what is cached. */
export function withServerSideTools(body: JsonObject, tools: readonly JsonObject[] = []): JsonObject {
  const declared = toolHolders(body).flatMap(toolsOf)
  const isCacheOnly = declared.some(
    ({ type, external_web_access: access }) =>
      /^web_search(_preview)?$/.test(String(type)) && access !== undefined && access !== true,
  )
  const missing = tools.filter(({ type }) => !declared.some((tool) => tool.type === type))
  if (isCacheOnly || !declared.length || !missing.length) return body
  return { ...body, tools: [...objectsOf(body.tools), ...missing] }
}
