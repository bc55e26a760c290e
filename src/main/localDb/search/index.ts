import type { Database } from 'better-sqlite3'
import { registerAuthorityProjection } from '../rows/authorityProjection'
import { assertCjkSegRegistered, registerCjkSeg } from './cjkSeg'
import { registerCountMatches } from './countMatches'
import { registerMatchingPassage } from './matchingPassage'
import { registerMessageSearchText } from './messageSearchText'

export {
  createMessagesFtsPersistentTriggers,
  ensureCjkFtsTempTriggersInstalled,
  installCjkSegTempTriggers,
  rebuildFts,
} from './messageIndex'
export { type MessageSearchRequest, messageSearchStatement, sessionConditions } from './messageSearch'
export { IS_SPOKEN } from './spokenMessages'

/** Every SQL function of ours. The triggers of the message index need them, so this comes first on a connection. */
export function registerSqlFunctions(connection: Database): void {
  registerCjkSeg(connection)
  registerMessageSearchText(connection)
  registerMatchingPassage(connection)
  registerCountMatches(connection)
  registerAuthorityProjection(connection)
  assertCjkSegRegistered(connection)
}
