import type { TextKey } from '@marnu/maker-shared/texts'
import { extractIpcError } from '../../ipcError'
import { describeFailure, translate } from '../../texts'
import { visibleText } from '../visibleText'

const TEXTS: Readonly<Record<string, TextKey>> = {
  GHOST_FILE_INVALID: 'settings.ghosts.errors.fileInvalid',
  GHOST_COMMAND_CONFLICT: 'settings.ghosts.errors.commandConflict',
  GHOST_HOST_UNSUPPORTED: 'settings.ghosts.errors.hostUnsupported',
  GHOST_ID_RESERVED: 'settings.ghosts.errors.idReserved',
  NOT_FOUND: 'settings.ghosts.errors.gone',
  ALREADY_EXISTS: 'settings.ghosts.errors.alreadyInstalled',
  PRECONDITION_FAILED: 'settings.ghosts.errors.changed',
}

/** Why a plug-in could not be installed or changed. Whoever makes one reads in the reason what is wrong with it. */
export function describePluginFailure(failure: unknown): string {
  const { code = '', message = '' } = extractIpcError(failure) ?? {}
  const key = Object.hasOwn(TEXTS, code) && TEXTS[code]
  return key ? translate(key, { reason: visibleText(message).slice(0, 400) }) : describeFailure(failure)
}
