/*
 * Asks the service for a deletion code for the account in use, and keeps the receipt that belongs
 * to it among the secrets. There is one receipt at a time, stored with its account key, and both
 * the check and the removal go by that key.
 */
import type { AccountDeletionChallenge } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { AUTH_ACCOUNT_DELETION_RECEIPT_KEY, AuthApiError, type SecretFiles } from '../accounts'
import type { AccountSession } from './signIn/accountSession'
import type { ClientFor } from './signIn/passports'

/** Whether its deletion was asked for; of any account while none is in use. */
export function hasAccountDeletionReceipt(secrets: SecretFiles, accountKey: string | null): boolean {
  if (secrets.isPersistedSecretAbsent(AUTH_ACCOUNT_DELETION_RECEIPT_KEY)) return false
  // Without an account to compare, being there is enough and the receipt isn't read.
  if (accountKey === null) return true
  return parseJsonRecord(secrets.readSafe(AUTH_ACCOUNT_DELETION_RECEIPT_KEY))?.accountKey === accountKey
}

/** The account stays. */
export function forgetAccountDeletion(secrets: SecretFiles, accountKey: string): void {
  // A receipt of another account stays.
  if (hasAccountDeletionReceipt(secrets, accountKey)) secrets.removeSafe(AUTH_ACCOUNT_DELETION_RECEIPT_KEY)
}

/** The user gets a code for the deletion of the account; the receipt stays here, encrypted, until it is over. */
export async function requestAccountDeletionChallenge({
  session,
  clientFor,
  secrets,
}: {
  readonly session: AccountSession
  readonly clientFor: ClientFor
  readonly secrets: SecretFiles
}): Promise<AccountDeletionChallenge> {
  const account = session.current()
  const token = session.tokens.current()
  if (!account || !token) {
    throw new AuthApiError('UNAUTHENTICATED', 401, 'Account deletion requires an active login')
  }
  // Taken before the first wait and compared after the last: if someone signs in meanwhile, the
  // answer is dropped and nothing is stored.
  const epoch = session.epoch()
  const client = await clientFor(account.realm)
  const found = await client.requestAccountDeletionChallenge(token.value).catch(async (error) => {
    // Only a 401 gets a second try, once and with a renewed token. If none can be had, the first
    // error stands.
    const renewed = error instanceof AuthApiError && error.status === 401 ? await token.renew() : null
    if (!renewed) throw error
    return client.requestAccountDeletionChallenge(renewed)
  })
  if (session.epoch() !== epoch) {
    throw new AuthApiError('AUTH_FLOW_SUPERSEDED', 409, 'Account deletion was superseded by a newer auth action')
  }
  // The token is split off so that the caller never sees it.
  const { receiptToken, ...challenge } = found
  const receipt = { receiptToken, realm: account.realm, accountKey: account.accountKey }
  if (!secrets.writeSafe(AUTH_ACCOUNT_DELETION_RECEIPT_KEY, JSON.stringify(receipt))) {
    const text = 'Could not securely store the account deletion receipt'
    throw new AuthApiError('ACCOUNT_DELETION_RECEIPT_STORE_FAILED', 0, text)
  }
  return challenge
}
