/*
 * Adds to a request that an adapter has already built what the Chat request asked for or the API
 * insists on. completePayload chooses by the API's name: Gemini gets a function calling config and
 * signed calls, the others a plain toolChoice field. Changes are made on copies, so the payload
 * passed in stays as it was.
 */
import { GOOGLE_THOUGHT_SIGNATURE_PLACEHOLDER } from '../responsesToChat/messages'
import { isObject, isText, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'

/** What the adapters leave out of their requests: the tool choice, and signatures of calls that another model made. */
export function completePayload(api: string, payload: unknown, chat: JsonObject): unknown {
  if (!isObject(payload)) return undefined
  if (api === 'google-generative-ai') return completeGoogle(payload, chat.tool_choice)
  const choice = chat.tool_choice
  return choice === undefined ? undefined : { ...payload, toolChoice: choice }
}

function completeGoogle(payload: JsonObject, choice: unknown): JsonObject {
  const config = isObject(payload.config) ? payload.config : {}
  const toolConfig = config.tools ? googleToolConfig(choice) : undefined
  return {
    ...payload,
    config: { ...config, ...(toolConfig ? { toolConfig } : {}) },
    contents: objectsOf(payload.contents).map(signCalls),
  }
}

/**
 * "auto", a missing choice and unknown shapes give undefined, which leaves a toolConfig already in
 * the request alone. A choice of the function "read" becomes mode ANY with ["read"] as the only
 * name allowed.
 */
function googleToolConfig(choice: unknown): JsonObject | undefined {
  if (choice === 'none') return { functionCallingConfig: { mode: 'NONE' } }
  if (choice === 'required') return { functionCallingConfig: { mode: 'ANY' } }
  const name = isObject(choice) && isObject(choice.function) ? choice.function.name : undefined
  return isText(name) ? { functionCallingConfig: { mode: 'ANY', allowedFunctionNames: [name] } } : undefined
}

/** Newer models refuse a turn whose first call has no signature. */
function signCalls(content: JsonObject): JsonObject {
  const parts = objectsOf(content.parts)
  const first = parts.findIndex((part) => part.functionCall)
  // For the parts text, call, call `first` is 1, and only that part gets the placeholder. A turn
  // without calls, or whose first call is signed, goes back unchanged.
  if (content.role !== 'model' || first < 0 || parts[first]?.thoughtSignature) return content
  const thoughtSignature = GOOGLE_THOUGHT_SIGNATURE_PLACEHOLDER
  return { ...content, parts: parts.map((part, index) => (index === first ? { ...part, thoughtSignature } : part)) }
}
