import { errorText } from '../foundation/errorCode'

/** Why something failed. Of a failed connection only the cause tells. */
export const reasonOf = (error: unknown): string => errorText((error instanceof Error && error.cause) || error)
