/*
 * Draws an account's picture at the given size, with an icon in its place while there is no
 * address or the image could not be loaded.
 */
import type { AccountProfile } from '@marnu/maker-shared/channels'
import { Building2, UserRound } from 'lucide-react'
import { useState } from 'react'
import styles from './AccountAvatar.module.css'

interface AccountAvatarProps {
  readonly account: Pick<AccountProfile, 'kind' | 'avatarUrl' | 'orgLogoUrl'>
  readonly size?: number
}

/** The logo of an organisation, or the picture of a person. It is decoration: the name stands beside it. */
export function AccountAvatar({ account: { kind, avatarUrl, orgLogoUrl }, size = 28 }: AccountAvatarProps) {
  // Keeps the failed address instead of a flag, so another address is tried without any reset.
  const [failed, setFailed] = useState<string>()
  // An organisation without a logo falls back to avatarUrl.
  const address = (kind === 'org' && orgLogoUrl) || avatarUrl
  const Icon = kind === 'org' ? Building2 : UserRound
  return (
    <span data-avatar className={styles.avatar} style={{ width: size, height: size }}>
      {address && address !== failed ? (
        <img src={address} alt="" referrerPolicy="no-referrer" draggable={false} onError={() => setFailed(address)} />
      ) : (
        <Icon size={Math.round(size * 0.57)} aria-hidden />
      )}
    </span>
  )
}
