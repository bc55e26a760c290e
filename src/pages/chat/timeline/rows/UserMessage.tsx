/*
 * Draws a message from the user's side as a bubble, with its sender, a quoted message,
 * attachments, the text and the actions below. The text starts out clamped, and its height is
 * measured in that state to decide whether a button to unfold it is needed. Whether it is open is
 * held under the message's client id, while the measured length is local state. The same parsed
 * content feeds both the shown text and what the copy action receives.
 */
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { projectCopiedText } from '@marnu/maker-shared/references/agentReferences'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { FileText } from 'lucide-react'
import { memo, useLayoutEffect, useRef, useState } from 'react'
import { MediaPlayer } from '../../../common/pictures/MediaPlayer'
import { Picture, useMarkdownPlace } from '../../../markdown'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { HistoryActions } from '../../messageActions'
import { usageWithoutAnswer } from '../../turnUsage'
import { readAttachments } from '../model/toolPictures'
import { useOpenState } from '../openState'
import { MessageActions } from './MessageActions'
import { MessageSender } from './MessageSender'
import styles from './message.module.css'
import { QuotedInChat } from './QuotedInChat'
import { RewriteNote } from './RewriteNote'
import { SpeakerHeading } from './SpeakerHeading'
import { UserText } from './UserText'

/** What the user wrote, with what they attached. */
export const UserMessage = memo(function UserMessage({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const [isOpen, toggle] = useOpenState(`user-${message.clientId}`)
  const text = useRef<HTMLDivElement>(null)
  const [isLong, setLong] = useState(false)
  const { sessionId } = useMarkdownPlace()
  const { pictures, played, files } = readAttachments(message, sessionId)
  // Content that was not stored in the structured form, or cannot be read as such, is replaced by
  // the trimmed plain text in the same shape.
  const content = readPersistedUserContent(message.persistedContent ?? '') ?? { text: message.content.trim() }
  // Measuring in a layout effect happens before the browser paints, so the button does not appear
  // a moment after the text.
  useLayoutEffect(() => {
    const element = text.current
    // While open the text is not clamped and would measure as short, which would take away the
    // button that folds it again; the earlier answer is kept instead. The 4 pixels allow for small
    // differences: a content height of 104 in a box of 100 is not long, 105 is.
    if (element && !isOpen) setLong(element.scrollHeight > element.clientHeight + 4)
  }, [isOpen])
  return (
    <article
      className={styles.user}
      aria-label={t('chat.speaker.you')}
      data-said={message.clientId}
      data-pending={message.isPendingPersist || undefined}
    >
      <SpeakerHeading name={t('chat.speaker.you')} />
      <div className={styles.bubble}>
        <MessageSender agentMeta={message.agentMeta} />
        <QuotedInChat agentMeta={message.agentMeta} />
        {pictures.length > 0 && (
          <div className={styles.images}>
            {pictures.map((picture) => (
              <Picture key={picture.src} picture={picture} maxWidth={220} maxHeight={160} />
            ))}
          </div>
        )}
        {played.map((media) => (
          <div key={media.src} className={styles.images}>
            <MediaPlayer {...media} />
          </div>
        ))}
        {message.content.trim() && (
          // biome-ignore lint/a11y/noStaticElementInteractions: it only follows the focus of what stands in it
          <div
            ref={text}
            className={classNames(styles.userText, !isOpen && styles.clamped)}
            data-cut={(isLong && !isOpen) || undefined}
            data-selectable
            // The keys can lead to a link in the part that is cut off.
            onFocus={({ target }) => isLong && !isOpen && target.matches(':focus-visible') && toggle()}
          >
            <UserText content={content} />
          </div>
        )}
        {isLong && (
          <button type="button" className={styles.more} aria-expanded={isOpen} onClick={toggle}>
            {t(isOpen ? 'chat.showLess' : 'chat.showMore')}
          </button>
        )}
        <RewriteNote message={message} />
        {files.length > 0 && (
          <ul className={styles.files}>
            {files.map((name) => (
              <li key={name}>
                <FileText size={13} />
                {name}
              </li>
            ))}
          </ul>
        )}
      </div>
      <MessageActions
        text={projectCopiedText(content)}
        createdAt={message.createdAt}
        align="end"
        usage={usageWithoutAnswer(message)}
      >
        <HistoryActions message={message} />
      </MessageActions>
    </article>
  )
})
