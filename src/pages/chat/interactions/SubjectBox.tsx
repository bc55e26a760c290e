import { ChevronDown } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { CodeLines } from '../../markdown'
import { useText } from '../../texts'
import { shownParts } from './exactText'
import styles from './interactions.module.css'

interface SubjectBoxProps {
  readonly children: ReactNode
  /** The end of it has been in sight. */
  readonly onSeen?: () => void
}

/** What a request is about. It takes so much room that the buttons stay in reach, and says when a part is out of sight. */
export function SubjectBox({ children, onSeen }: SubjectBoxProps) {
  const t = useText()
  const box = useRef<HTMLDivElement>(null)
  const end = useRef<HTMLDivElement>(null)
  const [isCut, setCut] = useState(false)
  const latest = useRef(onSeen)
  latest.current = onSeen
  useEffect(() => {
    const observer = new IntersectionObserver(([entry]) => {
      const isSeen = entry?.isIntersecting ?? true
      setCut(!isSeen)
      if (isSeen) latest.current?.()
    })
    if (end.current) observer.observe(end.current)
    return () => observer.disconnect()
  }, [])
  const goOn = () => {
    const { scrollTop = 0, clientHeight = 0, scrollHeight = 0 } = box.current ?? {}
    if (scrollTop + clientHeight < scrollHeight - 1) box.current?.scrollBy({ top: clientHeight * 0.85 })
    else end.current?.scrollIntoView({ block: 'end' })
  }
  return (
    <div className={styles.subject}>
      <div ref={box} className={styles.subjectText}>
        {children}
        <div ref={end} className={styles.subjectEnd} />
      </div>
      {isCut && (
        <button type="button" className={styles.moreBelow} onClick={goOn}>
          <ChevronDown size={13} />
          {t('chat.permission.moreBelow')}
        </button>
      )}
    </div>
  )
}

/** A text as the computer reads it, not as it likes to look. */
export function ExactText({ text, language }: { readonly text: string; readonly language: string }) {
  const t = useText()
  return (
    <pre data-selectable className={styles.exact}>
      {shownParts(text).map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: parts have no identity but their place
        <div key={index}>
          {'text' in part ? (
            <CodeLines code={part.text} language={language} />
          ) : (
            <span className={styles.blankLines}>{t('chat.permission.blankLines', { count: part.blankLines })}</span>
          )}
        </div>
      ))}
    </pre>
  )
}
