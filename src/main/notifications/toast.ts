import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { NotificationOptions } from '../../shell/types'
import type { HostText } from '../foundation/types'

/** What a session has to tell, the most urgent first. */
const KINDS = ['needs-reply', 'failed', 'done'] as const
export type NoticeKind = (typeof KINDS)[number]

export interface ToldSession {
  readonly id: string
  readonly title: string
  readonly kind: NoticeKind
}

/** The desktop cuts what is longer, and others may see it over the user's shoulder. */
const MAX_TITLE_LENGTH = 60
const MAX_LINES = 3

/** One notification for all that is to be told now, and the session that a click on it shows. */
export function composeToast(
  sessions: readonly [ToldSession, ...ToldSession[]],
  text: HostText,
): Pick<NotificationOptions, 'title' | 'body'> & { readonly sessionId: string } {
  const [first = sessions[0], ...others] = sessions.toSorted((a, b) => KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind))
  if (!others.length) {
    return { title: `${BRAND_NAME} · ${nameOf(first, text)}`, body: stateOf(first.kind, text), sessionId: first.id }
  }
  const all = [first, ...others]
  const lines = all.slice(0, MAX_LINES).map((session) => lineOf(session, text))
  if (all.length > MAX_LINES) lines.push(text('notifications.more', { count: all.length - MAX_LINES }))
  return { title: BRAND_NAME, body: lines.join('\n'), sessionId: first.id }
}

/** The same where name and state have places of their own. */
export const partsOf = (session: ToldSession, text: HostText) => ({
  title: nameOf(session, text),
  body: stateOf(session.kind, text),
})

export const lineOf = (session: ToldSession, text: HostText): string =>
  `${nameOf(session, text)}: ${stateOf(session.kind, text)}`

const nameOf = ({ title }: ToldSession, text: HostText) => shortTitle(title) || text('sessionList.untitled')

function stateOf(kind: NoticeKind, text: HostText): string {
  if (kind === 'done') return text('notifications.done')
  return text(kind === 'failed' ? 'sessionList.phases.error' : 'sessionList.phases.needs-interaction')
}

/** A title may be the beginning of what the user wrote, with whatever was pasted there. */
function shortTitle(title: string): string {
  const letters = [...redactSensitiveText(title).replace(/\s+/g, ' ').trim()]
  return letters.length > MAX_TITLE_LENGTH ? `${letters.slice(0, MAX_TITLE_LENGTH - 1).join('')}…` : letters.join('')
}
