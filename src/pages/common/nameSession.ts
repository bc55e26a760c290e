import { parseSessionHref } from '@marnu/maker-shared/references/hrefs'
import { sessionList } from '../stores/sessions/sessionList'
import { translate } from '../texts'

/** What a session is called whose link stands in a pasted text. */
export function nameSession(href: string): string {
  const sessionId = parseSessionHref(href)?.sessionId
  const row = sessionList.getSnapshot().rows.find(({ id }) => id === sessionId)
  return row?.title || translate('sessionList.untitled')
}
