import type { JsonObject } from '../types'
import { isText, objectsOf } from './json'

/** What holds tools in a Responses request: the request itself, and items by which tools came into the conversation later. */
export function toolHolders(body: JsonObject, laterTypes: readonly string[] = ['additional_tools']): JsonObject[] {
  return [body, ...objectsOf(body.input).filter(({ type }) => isText(type) && laterTypes.includes(type))]
}

export const toolsOf = ({ tools }: JsonObject): JsonObject[] => objectsOf(tools)
