/*
 * Turns an unknown value into a typed command for the right sidebar, or throws. The session id is
 * checked first, then the type picks the branch that checks the remaining fields. Each branch
 * builds a new object from the named fields, so extra keys of the input don't get through.
 */
import type { SidebarCommand } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireInteger, requireObject, requireString } from '../arguments'

const MAX_PATH = 4096
const MAX_ADDRESS = 32_768
const MAX_CHANGE_SETS = 500

export function parseSidebarCommand(value: unknown): SidebarCommand {
  const command = requireObject(value, 'command')
  const sessionId = requireString(command.sessionId, 'sessionId', { maxLength: 128 })
  switch (command.type) {
    case 'open-turn-review': {
      const { type, changeSetIds, selectedPath } = command
      // The length is judged before the ids are, so a list of 501 is refused without looking at
      // its entries. An empty list passes.
      if (!Array.isArray(changeSetIds) || changeSetIds.length > MAX_CHANGE_SETS) {
        throwIpcError('INVALID_PARAMS', 'changeSetIds must be a list')
      }
      return {
        type,
        sessionId,
        changeSetIds: changeSetIds.map((id) => requireString(id, 'changeSetIds', { maxLength: 128 })),
        selectedPath:
          selectedPath === null ? null : requireString(selectedPath, 'selectedPath', { maxLength: MAX_PATH }),
      }
    }
    case 'open-file-browser': {
      // Null stands for no particular line and is kept; a number has to be 1 or more, and a
      // missing line isn't taken for null.
      const { type, absPath, line } = command
      return {
        type,
        sessionId,
        absPath: requireString(absPath, 'absPath', { maxLength: MAX_PATH }),
        line: line === null ? null : requireInteger(line, 'line', { min: 1 }),
      }
    }
    case 'open-web-browser': {
      const { type, url } = command
      return { type, sessionId, url: requireString(url, 'url', { maxLength: MAX_ADDRESS }) }
    }
    case 'open-tab':
      return { type: command.type, sessionId, tabId: requireString(command.tabId, 'tabId', { maxLength: 128 }) }
    default:
      return throwIpcError('INVALID_PARAMS', 'the right sidebar knows no such command')
  }
}
