import type { ReactNode } from 'react'
import { CodeLines } from '../../markdown'
import { useText } from '../../texts'
import { MoreBelow } from '../../ui/MoreBelow'
import type { Reading } from '../../ui/useReading'
import { shownParts } from './exactText'
import styles from './interactions.module.css'

interface SubjectBoxProps {
  readonly reading: Reading
  readonly children: ReactNode
}

/** What a request is about. It takes so much room that the buttons stay in reach, and says when a part is out of sight. */
export function SubjectBox({ reading, children }: SubjectBoxProps) {
  return (
    <div className={styles.subject}>
      <div className={styles.subjectText}>
        {children}
        <div ref={reading.end} className={styles.subjectEnd} />
      </div>
      <MoreBelow reading={reading} className={styles.moreBelow} />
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
