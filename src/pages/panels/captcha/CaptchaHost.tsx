/*
 * Puts the page of the open challenge into a dialog and watches the addresses it moves to; the
 * first that parses as the captcha's outcome closes the dialog and hands a token or null to `end`,
 * which settles the promise that `run` awaits.
 */
import { parseCaptchaCallback } from '@marnu/maker-shared/captcha'
import { useState } from 'react'
import { useText } from '../../texts'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { useStore } from '../../ui/useStore'
import { PageLink } from '../browser/PageLink'
import { PageView } from '../browser/PageView'
import styles from './CaptchaHost.module.css'
import { challenge } from './challenge'

/** Shows the captcha that a sign-in needs. It stands once where the user signs in. */
export function CaptchaHost() {
  const open = useStore(challenge)
  // The link is made once per mount and keeps its `view`, so another view needs a fresh dialog.
  return open && <CaptchaDialog key={open.view} {...open} />
}

function CaptchaDialog({ view, address, end }: NonNullable<ReturnType<typeof challenge.getSnapshot>>) {
  const t = useText()
  const exit = useDialogExit()
  const [link] = useState(
    () =>
      new PageLink({
        address: async () => view,
        onNews(news) {
          const result = news.type === 'address' ? parseCaptchaCallback(news.address, address) : null
          // `end` resolves a promise, so only its first call counts, be it this one or the
          // dismissal's.
          if (result) exit.close(() => end(result.status === 'ok' ? result.token : null))
        },
      }),
  )
  return (
    <Dialog exit={exit} title={t('rightSidebar.browser.captcha')} onDismissed={() => end(null)}>
      <div className={styles.page}>
        <PageView link={link} name={t('rightSidebar.browser.captcha')} zoom={1} leavesWithEscape />
      </div>
    </Dialog>
  )
}
