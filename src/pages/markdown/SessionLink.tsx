import type { ReactNode } from 'react'
import { useOpenSessionLink } from '../common/useOpenSessionLink'

/** Leads to another session, or to one of its messages. */
export function SessionLink({ href, children }: { readonly href: string; readonly children: ReactNode }) {
  const open = useOpenSessionLink()
  return (
    <a
      href={href}
      onClick={(event) => {
        event.preventDefault()
        open(href)
      }}
    >
      {children}
    </a>
  )
}
