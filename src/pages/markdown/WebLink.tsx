/*
 * Renders an anchor whose clicks are taken from the browser and passed to openLink, with a context
 * menu for other ways to use the address.
 */
import { Copy, ExternalLink, Globe } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { openBeside, openLink, openOutside } from '../common/linkOpening'
import { useText } from '../texts'
import { copyText } from '../ui/copyText'
import { ContextMenu } from '../ui/Menu'
import { notices } from '../ui/notices'

interface WebLinkProps {
  readonly address: string
  readonly title?: string
  readonly children: ReactNode
}

/** A link to a site, or to somebody's mail. */
export function WebLink({ address, title, children }: WebLinkProps) {
  const t = useText()
  // Serves the left click and, through onAuxClick, the middle one. Without preventDefault the
  // browser would follow the anchor by itself. Ctrl or Meta is passed on as the second argument.
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    event.preventDefault()
    // Somebody may have added to it with this click.
    void openLink(event.currentTarget.getAttribute('href') ?? address, event.ctrlKey || event.metaKey)
  }
  // The two ways of opening exist for http(s) only, so a mailto address offers just copying.
  const entries = [
    ...(/^https?:/i.test(address)
      ? [
          {
            label: t('rightSidebar.browser.menu.openBeside'),
            icon: <Globe size={14} />,
            onSelect: () => void openBeside(address),
          },
          {
            label: t('rightSidebar.browser.menu.openOutside'),
            icon: <ExternalLink size={14} />,
            onSelect: () => void openOutside(address),
          },
        ]
      : []),
    {
      label: t('rightSidebar.browser.menu.copyLink'),
      icon: <Copy size={14} />,
      // A failed copy ends in a notice instead of an unhandled rejection.
      onSelect: () => void copyText(address).catch(() => notices.error(t('chat.copyFailed'))),
    },
  ]
  return (
    <ContextMenu entries={entries}>
      <a
        href={address}
        title={title}
        rel="noreferrer"
        onClick={follow}
        onAuxClick={(event) => event.button === 1 && follow(event)}
      >
        {children}
      </a>
    </ContextMenu>
  )
}
