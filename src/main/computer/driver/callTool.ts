/*
 * Sends one tool call to the driver and decides whether its answer may be passed on. Without a
 * validator the client's own call is enough. With one, the raw answer is fetched first and then
 * checked here, so that a broken promise surfaces as a `ComputerOutputSchemaError`.
 */
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { type CallToolResult, CallToolResultSchema } from '@modelcontextprotocol/sdk/types.js'
import type { JsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/types.js'
import { CALL_TIMEOUT_MS } from '../limits'
import { ComputerOutputSchemaError } from '../types'

interface ToolCall {
  readonly name: string
  readonly arguments: JsonRecord
}

/** Calls a tool of the driver, and holds its answer to what the tool has promised. `isLook`: it changes nothing. */
export async function callComputerToolWithOutputValidation(
  client: Pick<Client, 'callTool' | 'request'>,
  call: ToolCall,
  validate: JsonSchemaValidator<unknown> | undefined,
  isLook: boolean,
  signal?: AbortSignal,
): Promise<CallToolResult> {
  const params = { name: call.name, arguments: { ...call.arguments } }
  const options = { timeout: CALL_TIMEOUT_MS, ...(signal && { signal }) }
  if (!validate) return (await client.callTool(params, undefined, options)) as CallToolResult
  const result = await client.request({ method: 'tools/call', params }, CallToolResultSchema, options)
  // A tool that reports its own failure owes no structured content, so its error goes to the
  // caller unchecked.
  if (result.isError) return result
  if (!result.structuredContent) {
    const message = `Tool ${call.name} has an output schema but did not return structured content`
    // The answer is checked after the tool has run, so the flag is true when something may already
    // have changed.
    throw new ComputerOutputSchemaError(message, !isLook)
  }
  const { valid, errorMessage } = validate(result.structuredContent)
  if (valid) return result
  throw new ComputerOutputSchemaError(
    `Structured content does not match the tool's output schema: ${errorMessage}`,
    !isLook,
  )
}
