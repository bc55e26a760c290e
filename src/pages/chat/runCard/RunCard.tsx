import { CircleAlert, type LucideIcon } from 'lucide-react'
import { type ReactNode, type RefObject, useId, useRef, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Spinner } from '../../ui/Spinner'
import unseen from '../../ui/unseen.module.css'
import styles from './RunCard.module.css'

interface RunCardProps {
  readonly state: 'working' | 'fault' | 'settled'
  readonly title: string
  /** For what gives it the focus back. */
  readonly titleRef?: RefObject<HTMLHeadingElement | null>
  /** Of what is settled. */
  readonly icon: LucideIcon
  readonly stopLabel: string
  readonly onStop: () => Promise<unknown>
  /** Said once when the work is over, to who waits for it without looking. */
  readonly outcome: string
  readonly children: ReactNode
}

/** Work that an agent does beside the conversation: how far it is, and what came of it. */
export function RunCard({ state, title, titleRef, icon: Icon, children, ...rest }: RunCardProps) {
  const { stopLabel, onStop, outcome } = rest
  const titleId = useId()
  const wasWorking = useRef(false)
  const isWorking = state === 'working'
  if (isWorking) wasWorking.current = true
  return (
    <section className={styles.card} aria-labelledby={titleId} data-fault={state === 'fault' || undefined}>
      <header className={styles.header}>
        {isWorking ? <Spinner size={14} /> : state === 'fault' ? <CircleAlert size={14} /> : <Icon size={14} />}
        <h2 id={titleId} ref={titleRef} tabIndex={titleRef && -1}>
          {title}
        </h2>
        {isWorking && <StopButton label={stopLabel} onStop={onStop} />}
      </header>
      {children}
      <span role="status" className={unseen.unseen}>
        {wasWorking.current && !isWorking && outcome}
      </span>
    </section>
  )
}

function StopButton({ label, onStop }: { readonly label: string; readonly onStop: () => Promise<unknown> }) {
  const [isBusy, setBusy] = useState(false)
  const stop = async () => {
    setBusy(true)
    await tellFailure(onStop)
    setBusy(false)
  }
  return (
    <Button size="small" variant="quiet" className={styles.stop} busy={isBusy} onClick={() => void stop()}>
      {label}
    </Button>
  )
}

/** What the agent itself said of a failure. */
export function RunDetails({ text, open = false }: { readonly text: string; readonly open?: boolean }) {
  const t = useText()
  return (
    <details className={styles.details} open={open}>
      <summary>{t('chat.error.details')}</summary>
      <p data-selectable>{text}</p>
    </details>
  )
}
