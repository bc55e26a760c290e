import { Search } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from './classNames'
import { TextInput } from './Field'
import styles from './SearchInput.module.css'

interface SearchInputProps extends Omit<ComponentProps<typeof TextInput>, 'type' | 'aria-label'> {
  readonly label: string
  /** It heads a list at the side of the window. */
  readonly isQuiet?: boolean
  /** Stands at the end of the field. */
  readonly children?: ReactNode
}

export function SearchInput({ label, isQuiet = false, className, children, ...input }: SearchInputProps) {
  return (
    <div className={classNames(styles.search, isQuiet && styles.quiet, className)}>
      <Search size={14} className={styles.icon} />
      <TextInput type="search" aria-label={label} placeholder={label} {...input} />
      {children}
    </div>
  )
}
