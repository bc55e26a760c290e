import type { ReactNode } from 'react'
import { useOpenMention } from '../composer/mentions/openMention'

/** Leads to another session, or to one of its messages. */
export function SessionLink({ href, children }: { readonly href: string; readonly children: ReactNode }) {
  const open = useOpenMention('')
  return (
    <a
      href={href}
      onClick={(event) => {
        event.preventDefault()
        open({ kind: 'session', path: href })
      }}
    >
      {children}
    </a>
  )
}
