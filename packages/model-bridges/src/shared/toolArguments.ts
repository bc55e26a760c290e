import type { JsonObject } from '../types'
import { isObject, parseJson } from './json'

/**
 * A custom tool takes free text, which function tools cannot: it is offered as a function with this one argument, and the
 * text is taken out of the call again.
 */
export const CUSTOM_TOOL_PARAMETERS = {
  type: 'object',
  properties: { input: { type: 'string', description: 'The whole input of the tool, as plain text.' } },
  required: ['input'],
  additionalProperties: false,
} as const

export const wrapCustomToolInput = (input: unknown): string =>
  JSON.stringify({ input: typeof input === 'string' ? input : '' })

/** Models that ignore the wrapper give the text itself, which is then taken as it stands. */
export function customToolInput(argumentText: string): string {
  const value = parseJson(argumentText)
  if (typeof value === 'string') return value
  return isObject(value) && typeof value.input === 'string' ? value.input : argumentText
}

export function toolSearchArguments(argumentText: string): JsonObject {
  const value = parseJson(argumentText)
  return isObject(value) ? value : {}
}
