/*
 * Lets the user try an import before confirming it. A click sends the preview's id to the host,
 * and the answer, good or bad, ends up as one result with a text in the status line.
 */
import type { ProviderImportPreview } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { hostBridge } from '../../../host'
import { describeFailure, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { problemText } from '../problems'
import providerStyles from '../providers.module.css'
import styles from './import.module.css'

/** Tries the imported key at the address that the preview shows. Only the user's click sends it there. */
export function ImportTest({ preview }: { readonly preview: ProviderImportPreview }) {
  const t = useText()
  const [isTesting, setTesting] = useState(false)
  const [result, setResult] = useState<{ readonly ok: boolean; readonly text: string }>()

  const test = async () => {
    setTesting(true)
    // The old result goes first, so it isn't taken for that of the running test.
    setResult(undefined)
    try {
      const answer = await hostBridge.providerImport.test(preview.previewId)
      // Only the first address goes into the message, or an empty text if there is none.
      const [address = ''] = preview.addresses
      setResult(
        answer.ok
          ? { ok: true, text: t('settings.providers.connection.works', { ms: answer.latencyMs }) }
          : { ok: false, text: problemText(t, { code: answer.code, address }) },
      )
    } catch (failure) {
      setResult({ ok: false, text: describeFailure(failure) })
    }
    // Reached after a failure too, since the catch above doesn't throw again.
    setTesting(false)
  }
  return (
    <div className={styles.test}>
      <Button busy={isTesting} onClick={test}>
        {t('settings.providers.connection.testNow')}
      </Button>
      <p role="status" className={result && (result.ok ? providerStyles.good : providerStyles.error)}>
        {result?.text}
      </p>
    </div>
  )
}
