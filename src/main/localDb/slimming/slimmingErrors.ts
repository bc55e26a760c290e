/*
 * Gives each failed step a code that the user can be told about, with the cause appended to the
 * message.
 */
import type { SlimmingFailure } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'

export class DbSlimmingMaintenanceError extends Error {
  constructor(
    readonly code: SlimmingFailure,
    message: string,
    cause?: unknown,
  ) {
    super(cause === undefined ? message : `${message}: ${errorText(cause)}`, { cause })
  }
}

/** Runs a step whose failures mean the same to the user. */
export async function failingWith<T>(code: SlimmingFailure, message: string, step: () => T | Promise<T>): Promise<T> {
  try {
    return await step()
  } catch (error) {
    // The inner step knew the reason better, so its code survives any outer `failingWith`.
    if (error instanceof DbSlimmingMaintenanceError) throw error
    throw new DbSlimmingMaintenanceError(code, message, error)
  }
}
