/*
 * Uploads the logs on request and then shows the code that the host returns, with a button to copy
 * it. The caller decides through `agree` whether sending may go ahead. Errors from asking and from
 * uploading both end in `tellFailure`.
 */
import { useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { CopyButton } from '../../markdown'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingRow } from '../../ui/SettingRow'
import unseen from '../../ui/unseen.module.css'
import styles from './about.module.css'

/** Sends the logs when the user asks for it, and shows by which code the support finds them. */
export function SendLogsRow({ agree }: { readonly agree: () => Promise<boolean> }) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const [code, setCode] = useState<string>()
  const send = () =>
    tellFailure(async () => {
      // Asked before the button turns busy, so declining leaves no trace and the button doesn't
      // spin while the question is open.
      if (!(await agree())) return
      setBusy(true)
      // The `finally` frees the button after a failed upload too. An earlier code stays on show
      // until a later upload succeeds and replaces it.
      try {
        const { uploadCode } = await hostBridge.uploadLogs()
        setCode(uploadCode)
      } finally {
        setBusy(false)
      }
    })
  // The hidden status element is rendered even while there is no code, because screen readers
  // announce a change within a live region more reliably than a region that appears already
  // filled.
  return (
    <>
      <SettingRow label={t('privacy.logs.label')} hint={t('privacy.logs.hint')}>
        {() => (
          <>
            <Button busy={isBusy} onClick={() => void send()}>
              {t('privacy.logs.send')}
            </Button>
            <span role="status" className={unseen.unseen}>
              {code && `${t('privacy.logs.code')} ${code}`}
            </span>
          </>
        )}
      </SettingRow>
      {code && (
        <SettingRow label={t('privacy.logs.code')}>
          {() => (
            <>
              <span data-selectable className={styles.code}>
                {code}
              </span>
              <CopyButton text={code} />
            </>
          )}
        </SettingRow>
      )}
    </>
  )
}
