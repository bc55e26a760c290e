/*
 * Reduces whatever was thrown to a message with an optional stack, and draws that as a full view
 * with a button that loads the page anew.
 */
import { RotateCw } from 'lucide-react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import styles from './CrashView.module.css'

export interface Crash {
  readonly message: string
  readonly stack?: string
}

export function toCrash(failure: unknown): Crash {
  // Anything can be thrown: the string "gone" becomes the message "gone", without a stack.
  if (!(failure instanceof Error)) return { message: String(failure) }
  // An empty stack is left out, so that the view falls back to the message.
  return { message: failure.message, ...(failure.stack ? { stack: failure.stack } : {}) }
}

export function CrashView({ crash }: { readonly crash: Crash }) {
  const t = useText()
  return (
    <main className={styles.crash}>
      <EmptyState
        title={t('crash.title')}
        text={t('crash.text')}
        actions={
          <Button variant="primary" icon={<RotateCw size={14} />} onClick={() => window.location.reload()}>
            {t('crash.reload')}
          </Button>
        }
      />
      <details className={styles.details}>
        <summary>{t('crash.details')}</summary>
        <pre data-selectable>{crash.stack ?? crash.message}</pre>
      </details>
    </main>
  )
}
