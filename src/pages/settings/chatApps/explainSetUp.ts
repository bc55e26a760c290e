import { extractIpcError } from '../../ipcError'

/** What the host says of a set-up that failed is written for people: it knows what the platform has answered. */
export function explainSetUp(failure: unknown): { readonly other: string } | undefined {
  const { code, message } = extractIpcError(failure) ?? {}
  return code === 'INVALID_PARAMS' && message ? { other: message } : undefined
}
