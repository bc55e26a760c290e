import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

/**
 * The body with the tools that are left of it. A choice of a tool that is gone becomes "auto", and without any tool
 * nothing about tools may be said.
 */
export function withRemainingTools(body: JsonObject, tools: readonly unknown[]): JsonObject {
  const { tools: before, tool_choice: choice, parallel_tool_calls: parallel, ...others } = body
  if (!tools.length) return others
  const isGone = isObject(choice) && !tools.some((tool) => isChosen(tool, choice))
  return {
    ...others,
    tools,
    ...(choice === undefined ? {} : { tool_choice: isGone ? 'auto' : choice }),
    ...(parallel === undefined ? {} : { parallel_tool_calls: parallel }),
  }
}

/** Function and custom tools are chosen by name, all others by their type. */
export function isChosen(tool: unknown, choice: JsonObject): boolean {
  if (typeof tool === 'string') return tool === choice.name
  if (!isObject(tool)) return false
  if (choice.type === 'allowed_tools') return true
  return tool.type === choice.type && (choice.name === undefined || tool.name === choice.name)
}
