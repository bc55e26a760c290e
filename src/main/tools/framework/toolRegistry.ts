/*
 * Keeps the tools of a server under unique names and runs them by name. Registration fills the
 * map; listing reads it by category, and a call checks the arguments against the tool's own shape
 * before its handler sees them. Unknown names and bad arguments come back as error payloads, not
 * as exceptions.
 */
import * as z from 'zod'
import { errorPayload } from './toolPayloads'
import type { ToolCaller, ToolDefinition, ToolResult } from './types'

/** The tools of one server, by category. */
export class ToolRegistry<Category extends string> {
  readonly #categories: readonly Category[]
  readonly #tools = new Map<string, ToolDefinition<Category>>()

  constructor(categories: readonly Category[]) {
    this.#categories = categories
  }

  register<Shape extends z.ZodRawShape>(definition: ToolDefinition<Category, Shape>): void {
    if (this.#tools.has(definition.name)) throw new Error(`two tools are called ${definition.name}`)
    // The cast drops the tool's own shape. That holds because `call` parses with this same
    // `inputShape` before it runs the handler.
    this.#tools.set(definition.name, definition as unknown as ToolDefinition<Category>)
  }

  get(name: string): ToolDefinition<Category> | undefined {
    return this.#tools.get(name)
  }

  list(category?: Category): readonly ToolDefinition<Category>[] {
    const all = [...this.#tools.values()]
    return category === undefined ? all : all.filter((tool) => tool.category === category)
  }

  /** Also those without a tool. */
  listCategories(): readonly Category[] {
    return this.#categories
  }

  /** Tells the agent what its arguments lack instead of running with them. */
  async call(name: string, args: unknown, caller: ToolCaller): Promise<ToolResult> {
    const tool = this.#tools.get(name)
    if (!tool) {
      return errorPayload('UNKNOWN_TOOL', `There is no tool "${name}".`, { available: [...this.#tools.keys()] })
    }
    // Missing or null arguments count as `{}`, and a key that the shape doesn't name is an error.
    const parsed = z.strictObject(tool.inputShape).safeParse(args ?? {})
    // The handler gets the parsed data, with defaults filled in. If it rejects, the rejection
    // passes to whoever called.
    if (parsed.success) return tool.handler(parsed.data, caller)
    return errorPayload('INVALID_ARGS', z.prettifyError(parsed.error), {
      input_schema: z.toJSONSchema(z.strictObject(tool.inputShape), { io: 'input', unrepresentable: 'any' }),
    })
  }
}

/** What the agent reads about a tool. */
export const describeTool = ({ name, description, rules = [] }: ToolDefinition<string>) => ({
  name,
  description: [description, ...rules].join('\n'),
})
