import { shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { baseName } from '@marnu/maker-shared/toolCalls/shellWords'
import { FileText } from 'lucide-react'
import { memo, useLayoutEffect, useRef, useState } from 'react'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { PlainText } from '../../markdown'
import { useOpenState } from '../openState'
import { MessageActions } from './MessageActions'
import styles from './message.module.css'

/** What the user wrote, with what they attached. */
export const UserMessage = memo(function UserMessage({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const [isOpen, toggle] = useOpenState(`user-${message.clientId}`)
  const text = useRef<HTMLDivElement>(null)
  const [isLong, setLong] = useState(false)
  const { images, files } = readAttachments(message)
  useLayoutEffect(() => {
    const element = text.current
    if (element && !isOpen) setLong(element.scrollHeight > element.clientHeight + 4)
  }, [isOpen])
  return (
    <article className={styles.user} data-pending={message.isPendingPersist || undefined}>
      <div className={styles.bubble}>
        {images.length > 0 && (
          <div className={styles.images}>
            {images.map((url) => (
              <img key={url} src={url} alt="" />
            ))}
          </div>
        )}
        {message.content.trim() && (
          <div
            ref={text}
            className={classNames(styles.userText, !isOpen && styles.clamped)}
            data-cut={(isLong && !isOpen) || undefined}
            data-selectable
          >
            <PlainText text={message.content.trim()} />
          </div>
        )}
        {isLong && (
          <button type="button" className={styles.more} aria-expanded={isOpen} onClick={toggle}>
            {t(isOpen ? 'chat.showLess' : 'chat.showMore')}
          </button>
        )}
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
      <MessageActions text={message.content} createdAt={message.createdAt} align="end" />
    </article>
  )
})

/** Images that the page can show by itself; the others go by their names. */
function readAttachments({ persistedContent }: SessionMessage): {
  images: readonly string[]
  files: readonly string[]
} {
  const content = parseJsonRecord(persistedContent) ?? {}
  const list = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
  const images = list(content.images)
  const shown = (url: unknown) => (typeof url === 'string' ? shownAddressOf(url) : undefined)
  const nameOf = ({ name, path, url }: Readonly<Record<string, unknown>>) =>
    String(name ?? baseName(String(path ?? url ?? '')))
  return {
    images: images.flatMap(({ url }) => shown(url) ?? []),
    files: [...new Set([...images.filter(({ url }) => !shown(url)), ...list(content.files)].map(nameOf))],
  }
}
