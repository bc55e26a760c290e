import { type IpcErrorCode, isIpcError, isIpcErrorCode } from '@marnu/maker-shared/ipcErrors'

export interface IpcErrorInfo {
  readonly code: IpcErrorCode
  readonly message: string
}

export interface MessageKeyOptions {
  readonly namespace?: string
  readonly fallback?: string
}

// The bridge may put a prefix of its own before the text that the host raised.
const codedText = /(?:^|: Error: )\[([A-Z0-9_]+)\]\s*([\s\S]*)$/

/** The code and text of a failed request, or undefined for any other failure. */
export function extractIpcError(failure: unknown): IpcErrorInfo | undefined {
  if (isIpcError(failure)) return { code: failure.code, message: failure.message }
  if (!(failure instanceof Error)) return undefined
  const [, code, message = ''] = codedText.exec(failure.message) ?? []
  return isIpcErrorCode(code) ? { code, message } : undefined
}

/** The key of the text that tells the user about a failure. */
export function ipcErrorMessageKey(failure: unknown, options: MessageKeyOptions = {}): string {
  const info = extractIpcError(failure)
  if (info) return `${options.namespace ?? 'ipcError'}.${info.code}`
  return options.fallback ?? 'ipcError.unknown'
}
