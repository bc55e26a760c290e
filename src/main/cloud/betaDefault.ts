/** The channel of updates that this app follows. */
export interface UpdateChannel {
  readState(): { readonly enableBeta: boolean; readonly isCustomized: boolean }
  /** Whether there is a beta version to be had. */
  probeBeta(): Promise<boolean>
  /** False where the user has chosen a channel meanwhile. */
  enableBetaUnlessCustomized(): Promise<boolean>
}

export type BetaDefault =
  | { readonly kind: 'enabled' }
  | {
      readonly kind: 'skipped'
      readonly reason: 'stale-auth' | 'already-enabled' | 'user-customized' | 'beta-unavailable'
    }

const skipped = (reason: Extract<BetaDefault, { kind: 'skipped' }>['reason']): BetaDefault => ({
  kind: 'skipped',
  reason,
})

/** Accounts that test new versions get them without asking, unless the user has chosen a channel. */
export async function maybeEnableBetaDefaultForEligibleUser(
  channel: UpdateChannel,
  isCurrent: () => boolean,
): Promise<BetaDefault> {
  if (!isCurrent()) return skipped('stale-auth')
  const { enableBeta, isCustomized } = channel.readState()
  if (enableBeta) return skipped('already-enabled')
  if (isCustomized) return skipped('user-customized')
  if (!(await channel.probeBeta().catch(() => false))) return skipped('beta-unavailable')
  if (!isCurrent()) return skipped('stale-auth')
  if (await channel.enableBetaUnlessCustomized()) return { kind: 'enabled' }
  return skipped(channel.readState().enableBeta ? 'already-enabled' : 'user-customized')
}
