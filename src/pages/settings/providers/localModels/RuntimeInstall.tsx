import type { FetchingRuntimeKind } from '@marnu/maker-shared/channels/localModels'
import { tellFailure } from '../../../common/tellFailure'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import styles from './localModels.module.css'

interface RuntimeInstallProps {
  readonly kind: FetchingRuntimeKind
  /** Undefined while it is not being installed. */
  readonly percent: number | undefined
}

export function RuntimeInstall({ kind, percent }: RuntimeInstallProps) {
  const t = useText()
  if (percent === undefined) {
    return (
      <Button variant="primary" onClick={() => void tellFailure(() => hostBridge.maker.localRuntimeInstall(kind))}>
        {t('settings.providers.local.installInMarnu')}
      </Button>
    )
  }
  return (
    <>
      <progress
        aria-label={t('settings.providers.local.installing')}
        max={100}
        value={percent}
        className={styles.installProgress}
      />
      <Button onClick={() => void tellFailure(() => hostBridge.maker.localRuntimeCancelInstall(kind))}>
        {t('settings.providers.local.installCancel')}
      </Button>
    </>
  )
}
