import type { JsonRecord } from '@marnu/maker-shared/records'
import type { ToolResult } from '../framework'

/** Calls a tool of the driver for one conversation. */
export type CallDriver = (tool: string, args: JsonRecord) => Promise<ToolResult>
