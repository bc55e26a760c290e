import { HardDrive, Link2 } from 'lucide-react'
import styles from './providers.module.css'

/** Stands for a provider: the first letter of its name, or a sign for a server of one's own. */
export function ProviderMark({ name, kind = 'service' }: { readonly name: string; readonly kind?: MarkKind }) {
  return (
    <span aria-hidden className={styles.mark}>
      {kind === 'local' && <HardDrive size={16} />}
      {kind === 'address' && <Link2 size={16} />}
      {kind === 'service' && [...name][0]?.toUpperCase()}
    </span>
  )
}

export type MarkKind = 'service' | 'local' | 'address'
