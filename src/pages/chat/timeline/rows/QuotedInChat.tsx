/*
 * Shows the quoted text that a message's meta data carries as a reply context, cut short with a
 * button to unfold it when it is long.
 */
import { recordOf, textOf } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { useState } from 'react'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import styles from './message.module.css'

/** So much fits into three lines. */
const MAX_SHORT_CHARS = 200

/** The message of a chat app that the user has answered with this one. */
export function QuotedInChat({ agentMeta }: Pick<SessionMessage, 'agentMeta'>) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  // Each level is read through recordOf.
  const { contextSnapshot } = recordOf(agentMeta?.imSource)
  const quoted = textOf(recordOf(contextSnapshot).replyContext)
  if (!quoted) return null
  // The limit of 4 stops the split early: a text of ten lines yields four pieces and counts as
  // long, one of three lines yields three and does not. Length is checked too, since a single line
  // can wrap.
  const isLong = quoted.length > MAX_SHORT_CHARS || quoted.split('\n', 4).length > 3
  return (
    <blockquote className={styles.quoted}>
      <div className={classNames(isLong && !isOpen && styles.beginning)} data-selectable>
        {visibleText(quoted)}
      </div>
      {isLong && (
        <button type="button" className={styles.more} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t(isOpen ? 'chat.showLess' : 'chat.showMore')}
        </button>
      )}
    </blockquote>
  )
}
