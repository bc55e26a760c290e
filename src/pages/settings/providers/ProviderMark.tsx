import { HardDrive, Link2 } from 'lucide-react'
import { initialsOf, toneOf } from './initials'
import styles from './providers.module.css'

/** Stands for a provider: initials and a colour that its name always has, or a sign for a server of one's own. */
export function ProviderMark({ name, kind = 'service' }: { readonly name: string; readonly kind?: MarkKind }) {
  return (
    <span aria-hidden className={styles.mark} data-tone={kind === 'service' ? toneOf(name) : undefined}>
      {kind === 'local' && <HardDrive size={16} />}
      {kind === 'address' && <Link2 size={16} />}
      {kind === 'service' && initialsOf(name)}
    </span>
  )
}

export type MarkKind = 'service' | 'local' | 'address'
