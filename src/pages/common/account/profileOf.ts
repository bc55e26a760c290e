import type { AccountProfile, AuthUser } from '@marnu/maker-shared/channels'

/** Whoever is signed in, as the saved accounts are told. */
export const profileOf = (user: AuthUser): AccountProfile => ({
  email: user.email,
  avatarUrl: user.avatar,
  kind: user.membershipKind,
  role: user.membershipRole,
  orgId: user.orgId,
  orgName: user.orgName,
  orgLogoUrl: user.orgLogoUrl,
})
