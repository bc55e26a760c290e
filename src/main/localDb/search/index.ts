import type { Database } from 'better-sqlite3'
import { registerAuthorityProjection } from '../rows/authorityProjection'
import { assertCjkSegRegistered, registerCjkSeg } from './cjkSeg'
import { ensureCjkFtsTempTriggersInstalled } from './messageIndex'
import { registerMessageSearchText } from './messageSearchText'

export { cjkSeg, cjkSegAligned } from './cjkSeg'
export {
  cjkFtsTempTriggersInstalled,
  createMessagesFtsPersistentTriggers,
  ensureCjkFtsTempTriggersInstalled,
  FTS_ROLE_WHITELIST,
  installCjkSegTempTriggers,
  rebuildFts,
} from './messageIndex'
export { askUserVisibleText, extractText, messageSearchText } from './messageSearchText'

/**
 * Gives a connection every SQL function of ours and, once the message index exists, the triggers that keep it. Comes
 * before anything is read or written.
 */
export function registerSqlFunctions(connection: Database): void {
  registerCjkSeg(connection)
  registerMessageSearchText(connection)
  registerAuthorityProjection(connection)
  assertCjkSegRegistered(connection)
  ensureCjkFtsTempTriggersInstalled(connection)
}
