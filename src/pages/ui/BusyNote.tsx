import type { ReactNode } from 'react'
import styles from './BusyNote.module.css'
import { Spinner } from './Spinner'

/** Stands where something will be, and says what goes on until then. */
export function BusyNote({ children }: { readonly children: ReactNode }) {
  return (
    <p role="status" className={styles.note}>
      <Spinner />
      {children}
    </p>
  )
}
