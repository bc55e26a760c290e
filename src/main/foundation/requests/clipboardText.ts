import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { IpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow, ShellClipboard } from '../../../shell/types'

const MAX_TEXT_LENGTH = 1024 * 1024
const MAX_ISSUED_TEXTS = 64
const LIFETIME_MS = 10 * 60_000

/** The clipboard for texts that pages got from the host, and for no others. */
export function createIssuedClipboard(clipboard: ShellClipboard, now: () => number = Date.now) {
  const issuedUntil = new BoundedMap<string, number>(MAX_ISSUED_TEXTS)

  return {
    /** From now on, and for ten minutes, a page may ask for this text to be copied. */
    issueClipboardText(text: string): void {
      issuedUntil.set(text, now() + LIFETIME_MS)
    },

    async copyText(window: AppWindow, request: unknown): Promise<void> {
      if (!window.isFocused()) throwIpcError('PERMISSION_DENIED', 'the window is not focused')
      const text = typeof request === 'object' && request !== null ? (request as { text?: unknown }).text : undefined
      if (typeof text !== 'string' || !text || text.length > MAX_TEXT_LENGTH) {
        throwIpcError('INVALID_PARAMS', 'Invalid clipboard text')
      }
      if ((issuedUntil.get(text) ?? Number.NEGATIVE_INFINITY) < now()) {
        throwIpcError('PERMISSION_DENIED', 'Clipboard text was not issued by Main')
      }
      if ((await writeAndReadBack(clipboard, text)) !== text) {
        throwIpcError('INTERNAL', 'Clipboard did not keep the copied text')
      }
    },
  }
}

async function writeAndReadBack(clipboard: ShellClipboard, text: string): Promise<string> {
  try {
    await clipboard.writeText(text)
    return await clipboard.readText()
  } catch {
    // The cause can quote the text, which may be a secret.
    throw new IpcError('INTERNAL', 'Unable to write text to clipboard')
  }
}
