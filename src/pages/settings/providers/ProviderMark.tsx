import { HardDrive, Link2 } from 'lucide-react'
import { logoAt, ProviderLogo } from '../../common/ProviderLogo'
import { initialsOf, toneOf } from './initials'
import styles from './providers.module.css'

interface ProviderMarkProps {
  readonly name: string
  readonly kind?: MarkKind | undefined
  /** Where it answers: a service that is known by them has a mark of its own. */
  readonly addresses?: readonly (string | undefined)[] | undefined
}

/** Stands for a provider: its own mark, or initials and a colour that its name always has, or a sign for a server of one's own. */
export function ProviderMark({ name, kind = 'service', addresses = [] }: ProviderMarkProps) {
  const logo = logoAt(addresses)
  if (logo) {
    return (
      <span aria-hidden className={styles.mark}>
        <ProviderLogo kind={logo} size={18} />
      </span>
    )
  }
  return (
    <span aria-hidden className={styles.mark} data-tone={kind === 'service' ? toneOf(name) : undefined}>
      {kind === 'local' && <HardDrive size={16} />}
      {kind === 'address' && <Link2 size={16} />}
      {kind === 'service' && initialsOf(name)}
    </span>
  )
}

export type MarkKind = 'service' | 'local' | 'address'
