import type { FetchingRuntimeKind, LocalModelPull } from '@marnu/maker-shared/channels/localModels'
import { Pause, Play, RotateCw, X } from 'lucide-react'
import { hostBridge } from '../../../host'
import { sizeLabel } from '../../../sizeLabels'
import { translate, useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { notices } from '../../../ui/notices'
import { classifyPullError } from './classifyPullError'
import styles from './localModels.module.css'
import { pullName } from './pullName'

/** A download with its progress, and what can be done about it. */
export function PullRow({ pull }: { readonly pull: LocalModelPull }) {
  const t = useText()
  const { name, phase, percent, total } = pull
  return (
    <li className={styles.row}>
      <div className={styles.words}>
        <span className={styles.name}>{pullName(name)}</span>
        <progress
          aria-label={t('settings.providers.local.downloadName', { name: pullName(name) })}
          data-phase={phase}
          max={100}
          {...(total || phase === 'paused' || phase === 'error' ? { value: percent } : {})}
          className={styles.progress}
        />
        <PullState pull={pull} />
      </div>
      <PullControls pull={pull} />
    </li>
  )
}

function PullState({ pull }: { readonly pull: LocalModelPull }) {
  const t = useText()
  const { name, phase, error = '', completed, total, bytesPerSecond } = pull
  if (phase === 'error') {
    return (
      <span role="alert" title={error} className={styles.problem}>
        {t(`settings.providers.local.pullError.${classifyPullError(error, name)}`)}
      </span>
    )
  }
  const received =
    total > 0 && t('settings.providers.local.received', { completed: sizeLabel(completed), total: sizeLabel(total) })
  const speed = bytesPerSecond !== undefined && t('settings.providers.local.speed', { size: sizeLabel(bytesPerSecond) })
  return (
    <span className={styles.note}>
      {[t(`settings.providers.local.pullPhase.${phase}`), received, speed].filter(Boolean).join(' · ')}
    </span>
  )
}

function PullControls({ pull }: { readonly pull: LocalModelPull }) {
  const t = useText()
  const { runtime, name, phase } = pull
  if (phase === 'cancelled') return null
  const isStopped = phase === 'paused' || phase === 'error'
  const resumeLabel = t(`settings.providers.local.${phase === 'error' ? 'retryDownload' : 'resumeDownload'}`)
  return (
    <span className={styles.controls}>
      {isStopped ? (
        <IconButton
          label={resumeLabel}
          icon={phase === 'error' ? <RotateCw size={15} /> : <Play size={15} />}
          onClick={() => void startPull(runtime, name)}
        />
      ) : (
        <IconButton
          label={t('settings.providers.local.pauseDownload')}
          icon={<Pause size={15} />}
          onClick={() => void stopLocalModelPull('pause', pull)}
        />
      )}
      <IconButton
        label={t('settings.providers.local.cancelDownload')}
        icon={<X size={15} />}
        onClick={() => void stopLocalModelPull('cancel', pull)}
      />
    </span>
  )
}

export async function startPull(runtime: FetchingRuntimeKind, name: string): Promise<void> {
  try {
    await hostBridge.maker.localModelPull(runtime, name)
  } catch {
    notices.error(translate('settings.providers.local.pullFailed'))
  }
}

/** A download that doesn't run has nothing to end: what has come of it goes. */
async function stopLocalModelPull(action: 'pause' | 'cancel', { runtime, name, phase }: LocalModelPull): Promise<void> {
  const isStopped = phase === 'paused' || phase === 'error'
  try {
    if (action === 'cancel' && isStopped) await hostBridge.maker.localModelDiscardPaused(runtime, name)
    else await hostBridge.maker.localModelAbort(action, runtime, name)
  } catch {
    notices.error(translate('settings.providers.local.pullFailed'))
  }
}
