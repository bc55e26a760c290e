import { RotateCw } from 'lucide-react'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { EmptyState } from '../ui/EmptyState'
import styles from './CrashView.module.css'

interface CrashViewProps {
  readonly failure: unknown
  /** Leads to a view that can be drawn. */
  readonly onLeave: () => void
}

/** Stands in the place of a view that can't be drawn. There is always another way than the one that failed. */
export function CrashView({ failure, onLeave }: CrashViewProps) {
  const t = useText()
  return (
    <main className={styles.crash}>
      <EmptyState
        title={t('crash.title')}
        text={t('crash.text')}
        actions={
          <>
            <Button icon={<RotateCw size={14} />} onClick={() => window.location.reload()}>
              {t('crash.reload')}
            </Button>
            <Button variant="primary" onClick={onLeave}>
              {t('crash.leave')}
            </Button>
          </>
        }
      />
      <details className={styles.details}>
        <summary>{t('crash.details')}</summary>
        <pre data-selectable>{failure instanceof Error ? (failure.stack ?? failure.message) : String(failure)}</pre>
      </details>
    </main>
  )
}
