/*
 * Logs a failed file operation and shows the user a notice, worded by its error code where TEXTS
 * has one and by describeFailure otherwise.
 */
import { visibleText } from '../../common/visibleText'
import { extractIpcError } from '../../ipcError'
import { createPageLogger } from '../../log'
import { describeFailure, translate } from '../../texts'
import { notices } from '../../ui/notices'

const log = createPageLogger('renderer/file-browser')

const TEXTS = {
  ALREADY_EXISTS: 'ccAgent.workdirBrowse.failure.exists',
  NOT_FOUND: 'ccAgent.workdirBrowse.failure.missing',
  PERMISSION_DENIED: 'ccAgent.workdirBrowse.failure.refused',
} as const

export const isMissing = (failure: unknown): boolean => extractIpcError(failure)?.code === 'NOT_FOUND'

/** Tells the user why something could not be done with a file. */
export function reportFailure(failure: unknown, name: string): void {
  log.info(`nothing was done to ${name}`, failure)
  const code = extractIpcError(failure)?.code ?? ''
  // `hasOwn` counts only the listed codes; a plain lookup would also find inherited names such as
  // `toString`.
  const key = Object.hasOwn(TEXTS, code) ? TEXTS[code as keyof typeof TEXTS] : undefined
  notices.error(key ? translate(key, { name: visibleText(name) }) : describeFailure(failure))
}
