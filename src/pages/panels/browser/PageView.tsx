import { useEffect, useRef, useState } from 'react'
import { bridgeOf } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import styles from './Browser.module.css'
import { PageQuestionBox } from './PageQuestionBox'
import { PageConnection, type PageQuestion } from './pageConnection'

interface PageViewProps {
  readonly sessionId: string
  readonly tabId: string
  readonly name: string
}

/** Shows the page picture by picture, and takes keys and mouse for it. */
export function PageView({ sessionId, tabId, name }: PageViewProps) {
  const t = useText()
  const canvas = useRef<HTMLCanvasElement>(null)
  const [failure, setFailure] = useState<unknown>()
  const [attempt, setAttempt] = useState(0)
  const connected = useRef<PageConnection>(null)
  const [[question], setQuestions] = useState<readonly PageQuestion[]>([])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt connects anew
  useEffect(() => {
    const element = canvas.current
    if (!element) return
    const address = () => bridgeOf(sessionId).webBrowser.view(sessionId, tabId)
    const connection = new PageConnection(element, { address, onFailure: setFailure, onQuestions: setQuestions })
    connected.current = connection
    return () => connection.close()
  }, [sessionId, tabId, attempt])
  return (
    <div className={styles.view}>
      {/* Its text is an empty picture to assistive technology: the role says that keys go to the page. */}
      <canvas
        ref={canvas}
        className={styles.page}
        role="application"
        aria-label={name || t('rightSidebar.browser.page')}
        tabIndex={0}
      />
      {question && (
        <PageQuestionBox
          key={question.id}
          question={question}
          onAnswer={(accept, text) => {
            connected.current?.answer(question.id, accept, text)
            canvas.current?.focus()
          }}
        />
      )}
      {failure !== undefined && (
        <div className={styles.failure}>
          <EmptyState
            compact
            title={t('rightSidebar.browser.lost')}
            text={describeFailure(failure)}
            actions={
              <Button
                onClick={() => {
                  setFailure(undefined)
                  setAttempt((count) => count + 1)
                }}
              >
                {t('rightSidebar.browser.again')}
              </Button>
            }
          />
        </div>
      )}
    </div>
  )
}
