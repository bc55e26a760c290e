import type { DriverStatus } from '@marnu/maker-shared/channels'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'

/** Something about other programs' windows did not work. Its message is for the agent, or for the user. */
export class ComputerDriverError extends Error {
  override readonly name = 'ComputerDriverError'
  readonly code: string | undefined
  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

/** The driver's answer is not what it promises. `mayHaveActed`: what it was told to do may be done all the same. */
export class ComputerOutputSchemaError extends ComputerDriverError {
  readonly mayHaveActed: boolean
  constructor(message: string, mayHaveActed: boolean) {
    super(message, 'COMPUTER_OUTPUT_INVALID')
    this.mayHaveActed = mayHaveActed
  }
}

/** For whom the driver works. */
export interface ComputerCaller {
  readonly sessionId: string
  readonly workingDir: string
  readonly signal?: AbortSignal
}

export interface InputTarget {
  readonly pid: number
  readonly point?: { readonly x: number; readonly y: number }
}

/** What the agents' tools get of the driver. */
export interface ComputerAccess {
  getStatus(): Promise<DriverStatus>
  /** Every look and every act goes through here. */
  callTool(tool: string, args: JsonRecord, caller: ComputerCaller): Promise<CallToolResult>
}
