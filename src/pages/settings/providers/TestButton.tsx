/*
 * Runs the check it is given on a click and shows the outcome in a status line beside the button.
 * The check is a function that promises a result, so the button knows nothing of what is tested.
 */
import { useState } from 'react'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './providers.module.css'

export interface TestResult {
  readonly ok: boolean
  readonly text: string
}

/** Tries a connection that isn't stored yet, and says beside the button how that went. */
export function TestButton({ onTest }: { readonly onTest: () => Promise<TestResult> }) {
  const t = useText()
  const [isTesting, setTesting] = useState(false)
  const [result, setResult] = useState<TestResult>()

  const test = async () => {
    setTesting(true)
    setResult(undefined)
    // A rejected check becomes a failed result here, so the line below still runs and the button
    // doesn't stay busy.
    setResult(await onTest().catch((failure: unknown) => ({ ok: false, text: describeFailure(failure) })))
    setTesting(false)
  }
  return (
    <div className={styles.test}>
      <Button busy={isTesting} onClick={test}>
        {t('settings.providers.connection.testNow')}
      </Button>
      <p role="status" className={result && (result.ok ? styles.good : styles.error)}>
        {result?.text}
      </p>
    </div>
  )
}
