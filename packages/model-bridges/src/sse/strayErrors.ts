import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

/**
 * What servers of the llama.cpp family write when they fail in the middle of an answer: a line with a field that the
 * format doesn't know, so that every reader passes over it. Gives the event that it should have been.
 */
export function errorInLine(line: string): JsonObject | undefined {
  if (!line.startsWith('error:')) return undefined
  const text = line.slice('error:'.length).trim()
  const told = parseJson(text)
  return { error: (isObject(told) ? told.error : undefined) ?? told ?? text }
}
