/*
 * Polls the end of what a background command writes and shows it in a box that scrolls. The hook
 * reads, waits and reads again until the view goes or gets other ids, and the component turns each
 * result into a spinner, a note or the text. A ref remembers whether the reader is at the end, so
 * new output scrolls the box only for somebody who has not scrolled up.
 */
import type { TaskOutputTail } from '@marnu/maker-shared/channels'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { visibleText } from '../../common/visibleText'
import { bridgeOf } from '../../host'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import styles from './taskFocus.module.css'
import { withoutTerminalCodes } from './terminalText'

const READ_MS = 1000
/**
 * In pixels. Some slack is needed, since scrollTop can be a fraction while the two heights are
 * rounded.
 */
const AT_END = 4

interface TaskOutputProps {
  readonly sessionId: string
  readonly taskId: string
  readonly title: string
}

/** The end of what a command in the background writes, as it writes it. */
export function TaskOutput({ sessionId, taskId, title }: TaskOutputProps) {
  const t = useText()
  const tail = useOutputTail(sessionId, taskId)
  const box = useRef<HTMLElement>(null)
  const isAtEnd = useRef(true)
  const output = tail?.ok ? tail.output : ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new stands at the end
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so new text is not seen at the old position
    // first.
    if (box.current && isAtEnd.current) box.current.scrollTop = box.current.scrollHeight
  }, [output])
  if (!tail) return <Spinner size={12} />
  if (!tail.ok) {
    return (
      <p className={styles.note}>{t(`subagents.output.${tail.reason === 'not-running' ? 'gone' : 'unreadable'}`)}</p>
    )
  }
  if (!output) return <p className={styles.note}>{t('subagents.output.empty')}</p>
  return (
    <section
      ref={box}
      className={styles.output}
      aria-label={t('subagents.output.label', { title })}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it
      tabIndex={0}
      data-selectable
      onScroll={({ currentTarget: { scrollHeight, clientHeight, scrollTop } }) => {
        // With heights of 1000 and 300, a scrollTop of 697 leaves 3 and the box still follows; 690
        // leaves 10 and it stays put.
        isAtEnd.current = scrollHeight - clientHeight - scrollTop <= AT_END
      }}
    >
      <pre>
        {tail.truncated && '…\n'}
        {visibleText(withoutTerminalCodes(output))}
      </pre>
    </section>
  )
}

function useOutputTail(sessionId: string, taskId: string): TaskOutputTail | undefined {
  const [tail, setTail] = useState<TaskOutputTail>()
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    const read = async () => {
      const failed = { ok: false, reason: 'unreadable' } as const
      const next = await bridgeOf(sessionId)
        .maker.readBackgroundTaskOutputTail(sessionId, taskId)
        .catch(() => failed)
      // Without this, a read answered after the cleanup would start a timer that nobody clears.
      if (isOver) return
      // What it has written last stays in sight when it has ended.
      setTail((known) => (next.ok || !known?.ok ? next : known))
      // Set only after the answer, so slow reads do not overlap.
      timer = setTimeout(read, READ_MS)
    }
    void read()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [sessionId, taskId])
  return tail
}
