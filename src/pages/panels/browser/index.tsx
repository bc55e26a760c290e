import { isRecord, textOf } from '@marnu/maker-shared/records'
import { ArrowLeft, ArrowRight, RotateCw } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { bridgeOf } from '../../host'
import type { RightPanelProps } from '../../rightPanels'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import styles from './Browser.module.css'
import { PageView } from './PageView'

/** A page of a foreign site beside the conversation. The session's agent sees it, too. */
export default function BrowserBody({ sessionId, tab }: RightPanelProps) {
  const t = useText()
  const { webBrowser } = bridgeOf(sessionId)
  const state = isRecord(tab.state) ? tab.state : {}
  const url = textOf(state.url) ?? ''
  const shown = url === 'about:blank' ? '' : url
  const [typed, setTyped] = useState<string | null>(null)
  const move = (step: 'back' | 'forward' | 'reload') => void tellFailure(() => webBrowser.move(sessionId, tab.id, step))
  const submit = (event: FormEvent) => {
    event.preventDefault()
    const address = typed?.trim()
    if (!address) return
    void tellFailure(() => webBrowser.navigate(sessionId, tab.id, address))
    setTyped(null)
  }
  return (
    <div className={styles.panel}>
      <form className={styles.bar} onSubmit={submit}>
        <IconButton
          label={t('rightSidebar.browser.back')}
          icon={<ArrowLeft size={16} />}
          onClick={() => move('back')}
        />
        <IconButton
          label={t('rightSidebar.browser.forward')}
          icon={<ArrowRight size={16} />}
          onClick={() => move('forward')}
        />
        <IconButton
          label={t('rightSidebar.browser.reload')}
          icon={<RotateCw size={16} />}
          onClick={() => move('reload')}
        />
        <input
          className={styles.address}
          aria-label={t('rightSidebar.browser.address')}
          placeholder={t('rightSidebar.browser.placeholder')}
          value={typed ?? shown}
          spellCheck={false}
          // Who opens a new tab wants to name a page.
          autoFocus={!shown}
          onChange={(event) => setTyped(event.target.value)}
          onFocus={(event) => event.target.select()}
          onBlur={() => setTyped(null)}
        />
      </form>
      <PageView key={tab.id} sessionId={sessionId} tabId={tab.id} name={textOf(state.title) || shown} />
    </div>
  )
}
