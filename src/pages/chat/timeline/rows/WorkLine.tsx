/*
 * Draws the one-line summaries of the agent's work. `Disclosure` is the button that opens and
 * closes a line, while its caller holds the open state; `Phrases` fills such a line with words,
 * counts of added and removed lines, and a status looked up in `CALL_STATUS`.
 */
import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { useText } from '../../../texts'
import type { Phrase } from '../model/phrases'
import styles from './work.module.css'

interface DisclosureProps {
  readonly isOpen: boolean
  readonly onToggle: () => void
  readonly icon?: ReactNode
  readonly trailing?: ReactNode
  readonly children: ReactNode
}

export function Disclosure({ isOpen, onToggle, icon, trailing, children }: DisclosureProps) {
  return (
    <button type="button" className={styles.line} aria-expanded={isOpen} onClick={onToggle}>
      {icon}
      <span className={styles.text}>{children}</span>
      {trailing && <span className={styles.trailing}>{trailing}</span>}
      <ChevronRight size={14} className={styles.chevron} />
    </button>
  )
}

export function Phrases({ phrases }: { readonly phrases: readonly Phrase[] }) {
  const t = useText()
  return phrases.map((phrase, index) => {
    // Missing counts become 0, and a 0 is not shown: 3 added and none removed gives just ' +3'.
    const { added = 0, removed = 0, state } = phrase
    return (
      // Two commands that failed alike have the same words.
      // biome-ignore lint/suspicious/noArrayIndexKey: phrases have no identity but their place
      <span key={index}>
        {index > 0 && <span className={styles.dot}>·</span>}
        <PhraseText {...phrase} />
        {added > 0 && <span className={styles.added}> +{added}</span>}
        {removed > 0 && <span className={styles.removed}> −{removed}</span>}
        {state && <span className={state === 'failed' ? styles.removed : styles.state}> {t(CALL_STATUS[state])}</span>}
      </span>
    )
  })
}

function PhraseText({ text, code }: Phrase) {
  const start = code ? text.indexOf(code) : -1
  // Without this return a start of -1 would cut the text in the wrong place. For 'Ran npm test
  // twice' with the code 'npm test', start is 4 and the rest begins at 12, which leaves 'Ran ' and
  // ' twice' around the code.
  if (!code || start < 0) return text
  return (
    <>
      {text.slice(0, start)}
      <code>{code}</code>
      {text.slice(start + code.length)}
    </>
  )
}

/**
 * Each state that a phrase can have needs an entry, since `Phrases` looks its text up here without
 * a fallback.
 */
export const CALL_STATUS = {
  running: 'chat.work.agentRunning',
  failed: 'chat.work.failed',
  stopped: 'chat.work.stopped',
  refused: 'chat.work.refused',
  'not-run': 'chat.work.notRun',
  'cut-off': 'chat.work.unfinished',
} as const
