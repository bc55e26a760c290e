import type { Database } from 'better-sqlite3'
import { registerAuthorityProjection } from '../rows/authorityProjection'
import { assertCjkSegRegistered, registerCjkSeg } from './cjkSeg'
import { registerMatchingPassage } from './matchingPassage'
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
export { type MessageSearchHit, type MessageSearchRequest, messageSearchStatement } from './messageSearch'
export { askUserVisibleText, extractText, messageSearchText } from './messageSearchText'

/** Every SQL function of ours. The triggers of the message index need them, so this comes first on a connection. */
export function registerSqlFunctions(connection: Database): void {
  registerCjkSeg(connection)
  registerMessageSearchText(connection)
  registerMatchingPassage(connection)
  registerAuthorityProjection(connection)
  assertCjkSegRegistered(connection)
}
