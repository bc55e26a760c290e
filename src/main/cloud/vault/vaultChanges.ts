/*
 * Edits a vault object in place and leaves reading, locking and saving to the caller. Sessions,
 * passports and logged-out accounts are tied together by keys made of realm and id. The list of
 * logged-out keys decides what a passport keeps and what is shown, so a sign-in that restores an
 * account has to write its session before the passport, or the membership is filtered out again.
 */
import type { AccountRealm, SavedAccount } from '@marnu/maker-shared/channels'
import type { Membership, ResourcePair } from '../accountService/answers'
import {
  type AccountMetadata,
  type AccountVault,
  accountKeyOf,
  metadataOf,
  type PassportSession,
  passportKeyOf,
} from './records'

// What changes in a vault, on plain data.

type Pair = Pick<ResourcePair, 'refreshToken' | 'membership'>

export interface WriteResourceOptions {
  /**
   * Becomes the last use. A token rotation passes the old value, so that a refresh doesn't move
   * the account up in the list.
   */
  readonly now: number
  /** A fresh sign-in brings a logged-out account back. */
  readonly restoreLoggedOutAccount?: boolean
  /**
   * True when left out, so a rotation has to pass false or it would switch accounts.
   */
  readonly markActive?: boolean
}

export function writeResourceSessionToVault(
  vault: AccountVault,
  pair: Pair,
  realm: AccountRealm,
  passportId: string,
  { now, restoreLoggedOutAccount = false, markActive = true }: WriteResourceOptions,
): string {
  const accountKey = accountKeyOf(realm, pair.membership.id)
  // Without this the key stays in the list, and the next `readVault` drops the session written
  // here.
  if (restoreLoggedOutAccount) {
    vault.loggedOutAccountKeys = vault.loggedOutAccountKeys.filter((key) => key !== accountKey)
  }
  const metadata = metadataOf(pair.membership, passportId)
  vault.resources[accountKey] = { realm, refreshToken: pair.refreshToken, metadata, lastUsedAt: now }
  if (markActive) makeActive(vault, accountKey)
  return accountKey
}

export function makeActive(vault: AccountVault, accountKey: string): void {
  // Both change together: while `signedOutAt` is set, `activeResource` finds nobody, whatever the
  // active key says.
  delete vault.signedOutAt
  vault.activeAccountKey = accountKey
}

interface PassportWrite {
  readonly realm: AccountRealm
  readonly passportId: string
  readonly accountRefreshToken: string
  /**
   * Left out, the known memberships stay; an empty list replaces them with none.
   */
  readonly memberships?: readonly Membership[]
}

/** Logged-out accounts stay out of it until somebody signs in to them again. */
export function writePassportSessionToVault(vault: AccountVault, passport: PassportWrite): void {
  const { realm, passportId, accountRefreshToken } = passport
  const key = passportKeyOf(realm, passportId)
  const told = passport.memberships?.map((membership) => metadataOf(membership, passportId))
  // The filter also goes over memberships kept from before, as one of them may have been logged
  // out since.
  const memberships = (told ?? vault.passports[key]?.memberships ?? []).filter(
    ({ membershipId }) => !vault.loggedOutAccountKeys.includes(accountKeyOf(realm, membershipId)),
  )
  vault.passports[key] = { realm, passportId, accountRefreshToken, memberships }
  reconcileSavedAccountMetadata(vault, realm, passportId, memberships)
}

/** What the service has told of the memberships also counts for the sessions that are kept of them. */
function reconcileSavedAccountMetadata(
  vault: AccountVault,
  realm: AccountRealm,
  passportId: string,
  memberships: readonly AccountMetadata[],
): void {
  for (const [key, session] of Object.entries(vault.resources)) {
    if (session.realm !== realm || session.metadata.passportId !== passportId) continue
    const metadata = memberships.find(({ membershipId }) => membershipId === session.metadata.membershipId)
    // Only the metadata changes; token and last use stay. A session whose membership isn't in the
    // list is kept as it was.
    if (metadata) vault.resources[key] = { ...session, metadata }
  }
}

/** The answer is the passport that nobody uses any more, to be ended at the service too. */
export function removeLoggedOutVaultAccount(
  vault: AccountVault,
  account: { readonly accountKey: string; readonly realm: AccountRealm; readonly passportId: string },
): PassportSession | null {
  const { accountKey, realm, passportId } = account
  delete vault.resources[accountKey]
  if (vault.activeAccountKey === accountKey) vault.activeAccountKey = null
  // Noted before the passport is looked up, so the logout counts even where no passport is stored.
  if (!vault.loggedOutAccountKeys.includes(accountKey)) vault.loggedOutAccountKeys.push(accountKey)
  const passportKey = passportKeyOf(realm, passportId)
  const passport = vault.passports[passportKey]
  if (!passport) return null
  const isLoggedOut = (key: string) => vault.loggedOutAccountKeys.includes(key)
  const memberships = passport.memberships.filter(
    ({ membershipId }) => accountKeyOf(realm, membershipId) !== accountKey,
  )
  vault.passports[passportKey] = { ...passport, memberships }
  // One other account is enough, be it a membership or a session. With 'a' and 'b', logging out
  // 'a' keeps the passport for 'b'; logging out 'b' as well leaves no user.
  const isUsed =
    memberships.some(({ membershipId }) => !isLoggedOut(accountKeyOf(realm, membershipId))) ||
    Object.entries(vault.resources).some(
      ([key, session]) => session.realm === realm && session.metadata.passportId === passportId && !isLoggedOut(key),
    )
  if (isUsed) return null
  delete vault.passports[passportKey]
  // This is the passport as it was before the change, with the token needed to end it.
  return passport
}

/** The account in use first, then those used last. */
export function savedAccountSummaries(vault: AccountVault, currentKey: string | null): readonly SavedAccount[] {
  const found = new Map<string, SavedAccount>()
  const add = (realm: AccountRealm, metadata: AccountMetadata) => {
    const accountKey = accountKeyOf(realm, metadata.membershipId)
    // The first entry for a key wins. Sessions are added before passports, so their metadata is
    // what is shown.
    if (vault.loggedOutAccountKeys.includes(accountKey) || found.has(accountKey)) return
    found.set(accountKey, { ...metadata, accountKey, realm, isCurrent: accountKey === currentKey })
  }
  for (const { realm, metadata } of Object.values(vault.resources)) add(realm, metadata)
  for (const { realm, memberships } of Object.values(vault.passports)) {
    for (const metadata of memberships) add(realm, metadata)
  }
  const lastUse = ({ accountKey }: SavedAccount) => vault.resources[accountKey]?.lastUsedAt ?? 0
  // A difference of 0 passes on to the next rule: two accounts that aren't current, both last used
  // at 5, are ordered by name.
  return [...found.values()].sort(
    (a, b) =>
      Number(b.isCurrent) - Number(a.isCurrent) ||
      lastUse(b) - lastUse(a) ||
      a.displayName.localeCompare(b.displayName),
  )
}
