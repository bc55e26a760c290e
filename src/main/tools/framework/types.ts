import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ToolGroup } from '@marnu/maker-shared/channels'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type * as z from 'zod'

/** What a tool knows of the session that calls it. It is read for each call, never kept. */
export interface ToolCaller {
  readonly sessionId?: string
  readonly agentKind: AgentKind
  readonly workingDir: string
  /** It works on an SSH host, whose owner can speak for it. */
  readonly isOnHost?: boolean
  /** It works for the session's own agent. */
  readonly isSubagent?: boolean
  /** The groups of tools that the user had switched off in its project when its process started. */
  readonly switchedOff?: readonly ToolGroup[]
}

export type ToolResult = CallToolResult

export interface ToolDefinition<Category extends string, Shape extends z.ZodRawShape = z.ZodRawShape> {
  /** In lower snake case. */
  readonly name: string
  readonly category: Category
  /** The agent reads it. */
  readonly description: string
  /** Told together with the description. */
  readonly rules?: readonly string[]
  readonly inputShape: Shape
  /** It reaches nothing but the session that calls. Others are there for the user's own messages alone. */
  readonly isOfCaller?: boolean
  readonly handler: (args: z.infer<z.ZodObject<Shape>>, caller: ToolCaller) => Promise<ToolResult>
}
