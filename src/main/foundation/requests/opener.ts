import fs from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { canBrowserShow } from '@marnu/maker-shared/browserFiles'
import type { OpenPathResult } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ShellOpener } from '../../../shell/types'
import { errorText } from '../errorCode'
import type { Logger } from '../types'
import { PATH_REFUSED_TEXT, type PathGuard } from './pathGuard'

/** Whether an address may be handed to the system's browser. */
export function isSafeExternalUrl(address: unknown): address is string {
  if (typeof address !== 'string' || !URL.canParse(address)) return false
  const { protocol } = new URL(address)
  return protocol === 'https:' || protocol === 'http:'
}

/** Where macOS lets the user allow something to the app. */
const isPrivacyPage = (address: unknown): address is string =>
  typeof address === 'string' &&
  /^x-apple\.systempreferences:com\.apple\.preference\.security\?Privacy_\w+$/.test(address)

/** What a link may say to the mail program. Some take "attach" as a file of the user's to send along. */
const MAIL_FIELDS = new Set(['to', 'cc', 'bcc', 'subject', 'body'])

/** A mail address from a link, without what must not be decided by whoever wrote it. */
function mailAddressOf(address: unknown): string | undefined {
  if (typeof address !== 'string' || !URL.canParse(address)) return undefined
  const { protocol, pathname, search } = new URL(address)
  if (protocol !== 'mailto:') return undefined
  const fields = search.slice(1).split('&')
  const allowed = fields.filter((field) => MAIL_FIELDS.has(field.split('=')[0]?.toLowerCase() ?? ''))
  return `mailto:${pathname}${allowed.length ? `?${allowed.join('&')}` : ''}`
}

export interface BrowserFileTarget {
  readonly filePath: string
  readonly fileUrl: string
  /** The address carries a query or a fragment, which a mere path would lose. */
  readonly hasUrlState: boolean
}

/** A local file from its path or its "file:" address; undefined for anything else. */
export function resolveBrowserFileTarget(target: string): BrowserFileTarget | undefined {
  if (!target) return undefined
  if (path.isAbsolute(target)) {
    return { filePath: target, fileUrl: pathToFileURL(target).href, hasUrlState: false }
  }
  if (!URL.canParse(target)) return undefined
  const url = new URL(target)
  // The host "localhost" has become the empty one by now.
  if (url.protocol !== 'file:' || url.host) return undefined
  const hasUrlState = url.search !== '' || url.hash !== ''
  try {
    const filePath = fileURLToPath(url)
    return path.isAbsolute(filePath) ? { filePath, fileUrl: target, hasUrlState } : undefined
  } catch {
    return undefined // An encoded slash, or a Windows address without a drive.
  }
}

export function createOpenerRequests(opener: ShellOpener, isAllowed: PathGuard, log: Logger) {
  return {
    async openPath(target: unknown): Promise<OpenPathResult> {
      const file = typeof target === 'string' ? resolveBrowserFileTarget(target) : undefined
      if (!file) return { success: false, error: 'Path must be absolute' }
      if (!isAllowed(file.filePath)) return { success: false, error: PATH_REFUSED_TEXT }
      try {
        const error = await opener.openPath(file.filePath)
        return error ? { success: false, error } : { success: true }
      } catch (error) {
        return { success: false, error: errorText(error) }
      }
    },

    async openFileInBrowser(target: unknown): Promise<{ success: true }> {
      const file = typeof target === 'string' ? resolveBrowserFileTarget(target) : undefined
      if (!file) throwIpcError('BROWSER_FILE_INVALID_TARGET', 'not a local file')
      const { filePath, fileUrl, hasUrlState } = file
      if (!isAllowed(filePath)) throwIpcError('BROWSER_FILE_PATH_NOT_ALLOWED', PATH_REFUSED_TEXT)
      const status = await fs.stat(filePath).catch(() => throwIpcError('BROWSER_FILE_NOT_FOUND', 'File not found'))
      if (!status.isFile() || !canBrowserShow(filePath)) {
        throwIpcError('BROWSER_FILE_UNSUPPORTED_TYPE', 'browsers do not show this kind of file')
      }
      // The system opens a path as well as its address, but only the address keeps a query or a fragment.
      const fault = hasUrlState
        ? await opener.openExternal(fileUrl).then(() => '', errorText)
        : await opener.openPath(filePath).catch(errorText)
      if (fault) {
        log.warn('page could not be opened in the browser', { filePath, hasUrlState, fault })
        throwIpcError('BROWSER_FILE_OPEN_FAILED', fault)
      }
      return { success: true }
    },

    async openExternal(address: unknown): Promise<{ success: boolean }> {
      const target = isSafeExternalUrl(address) || isPrivacyPage(address) ? address : mailAddressOf(address)
      if (!target) return { success: false }
      try {
        await opener.openExternal(target)
        return { success: true }
      } catch (error) {
        log.warn('address could not be opened', { error })
        return { success: false }
      }
    },

    async showItemInFolder(item: unknown): Promise<{ success: boolean; error?: string }> {
      const filePath = typeof item === 'object' && item !== null ? (item as { filePath?: unknown }).filePath : undefined
      if (typeof filePath !== 'string' || !path.isAbsolute(filePath)) {
        return { success: false, error: 'Path must be absolute' }
      }
      if (!isAllowed(filePath)) return { success: false, error: PATH_REFUSED_TEXT }
      try {
        await opener.showItemInFolder(filePath)
        return { success: true }
      } catch (error) {
        return { success: false, error: errorText(error) }
      }
    },
  }
}
