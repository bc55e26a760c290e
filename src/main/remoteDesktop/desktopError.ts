import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { DesktopCode } from '@marnu/maker-shared/remoteDesktop/requests'

/** The code passes all lines as the text of the error. */
export const throwDesktopError = (code: DesktopCode): never => throwIpcError('PRECONDITION_FAILED', code)
