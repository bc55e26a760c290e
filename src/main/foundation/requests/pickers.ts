/*
 * Answers a window's requests to pick a directory, a file or a resource through the shell's
 * dialogs. Requests arrive as unknown values, so their fields are checked or dropped before a
 * dialog opens. A null from the dialog is still a success, with a null path. Picking a directory
 * can also issue a write grant, which happens before the window gets its answer.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { OpenFileFilter, PickedPath, PickedResource } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow, ShellDialogs } from '../../../shell/types'
import { requireObject } from '../arguments'

const MAX_PATH_LENGTH = 4096
const MAX_SCOPE_LENGTH = 128

/** The user picked this directory for one purpose of one window, and agents may write there. */
export interface WritableDirectoryGrant {
  /**
   * The purpose as the request named it, 1 to 128 characters long.
   */
  readonly scopeId: string
  /**
   * The id of the window that asked, taken from the window itself and not from the request.
   */
  readonly senderId: number
  readonly directory: string
}

export function createPickerRequests(
  dialogs: ShellDialogs,
  issueWritableDirectoryGrant: (grant: WritableDirectoryGrant) => void | Promise<void>,
) {
  return {
    async pickDirectory(parent: AppWindow, request: unknown): Promise<PickedPath> {
      const { defaultPath, writableGrantScope: scopeId } = requireObject(request ?? {}, 'options')
      // A missing scope is fine and only means that no grant is issued. An empty one, or one of
      // 129 characters, is refused before the user sees a dialog.
      const isScope = typeof scopeId === 'string' && scopeId.length >= 1 && scopeId.length <= MAX_SCOPE_LENGTH
      if (scopeId !== undefined && !isScope) throw new Error('invalid writable directory grant scope')
      const directory = await dialogs.openDirectory({ parent, ...startingAt(defaultPath) })
      // Without a picked directory there is nothing to grant. The grant is awaited, so the page
      // learns the path only once it is issued, and a failing grant fails the whole request.
      if (directory !== null && isScope) {
        await issueWritableDirectoryGrant({ scopeId, senderId: parent.id, directory })
      }
      return { success: true, path: directory }
    },

    async pickFile(parent: AppWindow, request: unknown): Promise<PickedPath> {
      const { defaultPath, filters } = requireObject(request ?? {}, 'options')
      const file = await dialogs.openFile({ parent, ...startingAt(defaultPath), filters: parseFilters(filters) })
      return { success: true, path: file }
    },

    /** No system dialog of the shell offers files and folders at once: it shows files, and says what was picked. */
    async pickResource(parent: AppWindow, request: unknown): Promise<PickedResource> {
      const { defaultPath } = requireObject(request, 'options')
      // Stricter than the other two: an empty or relative path is refused here, while startingAt
      // would drop an empty one and pass a relative one on.
      const isPath =
        typeof defaultPath === 'string' && path.isAbsolute(defaultPath) && defaultPath.length <= MAX_PATH_LENGTH
      // Stays outside the try, as the catch below would turn INVALID_PARAMS into INTERNAL.
      if (defaultPath !== undefined && !isPath) throwIpcError('INVALID_PARAMS', 'defaultPath must be an absolute path')
      try {
        const picked = await dialogs.openFile({ parent, ...startingAt(defaultPath) })
        if (picked === null) return { success: true, path: null, kind: null }
        // stat follows links, so a link to a folder counts as a directory. A file that vanished
        // after the pick ends in the catch.
        const isDirectory = (await fs.stat(picked)).isDirectory()
        return { success: true, path: picked, kind: isDirectory ? 'directory' : 'file' }
      } catch {
        return throwIpcError('INTERNAL', 'unable to open resource picker')
      }
    },
  }
}

/**
 * Leaves the property out altogether for an empty or non-text value, so that spreading the result
 * adds nothing to the dialog's options.
 */
function startingAt(defaultPath: unknown): { defaultPath?: string } {
  return typeof defaultPath === 'string' && defaultPath ? { defaultPath } : {}
}

/**
 * Keeps what is usable: { name: 'Images', extensions: ['png', 5] } becomes the same filter with
 * ['png'] alone. A filter without a text name or any text extension is dropped, and a value that
 * is no list gives no filters.
 */
function parseFilters(value: unknown): OpenFileFilter[] {
  if (!Array.isArray(value)) return []
  return value.flatMap((filter: unknown) => {
    const { name, extensions } = requireObject(filter, 'filter')
    const known = Array.isArray(extensions) ? extensions.filter((one) => typeof one === 'string') : []
    return typeof name === 'string' && known.length ? [{ name, extensions: known }] : []
  })
}
