import * as z from 'zod'
import { dataFailure, type ToolDefinition, type ToolRegistry, type ToolResult } from '../framework'

const device = z
  .string()
  .optional()
  .describe('"local", or nothing: this computer. Reading takes "all", too. Other computers can not be reached yet.')

type Kind = 'read' | 'write'

/** Registers a tool that will act on the schedules of the user's other computers, too. For now there is this one. */
export function registerByDevice<Category extends string, Shape extends z.ZodRawShape>(
  registry: ToolRegistry<Category>,
  kind: Kind,
  tool: ToolDefinition<Category, Shape>,
): void {
  registry.register({
    ...tool,
    inputShape: { ...tool.inputShape, device },
    handler: async ({ device: wanted, ...args }, caller) =>
      refuseElsewhere(kind, wanted) ?? tool.handler(args as z.infer<z.ZodObject<Shape>>, caller),
  } as ToolDefinition<Category>)
}

function refuseElsewhere(kind: Kind, wanted: unknown): ToolResult | null {
  if (wanted === undefined || wanted === 'local' || (wanted === 'all' && kind === 'read')) return null
  return wanted === 'all'
    ? // Agents read both in these words.
      dataFailure('INVALID_PARAMS', 'invalid device: 写操作一次只能作用于一台电脑，请传 local 或具体 deviceId')
    : dataFailure('REMOTE_UNSUPPORTED', '当前宿主不支持操作其它电脑上的定时任务')
}
