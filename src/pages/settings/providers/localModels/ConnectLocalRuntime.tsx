import { type LocalRuntimeKind, MANAGED_PROVIDER_IDS } from '@marnu/maker-shared/channels/localModels'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import type { ConnectProviderProps } from '../ConnectProvider'
import { ProviderMark } from '../ProviderMark'
import { SubpageHeader } from '../SubpageHeader'
import { LocalRuntimeView } from './LocalRuntimeView'
import styles from './localModels.module.css'
import { run } from './run'
import { useLocalModels } from './useLocalModels'

interface ConnectLocalRuntimeProps extends Pick<ConnectProviderProps, 'onBack' | 'onConnected'> {
  readonly kind: LocalRuntimeKind
  readonly name: string
  /** For a server that somebody else looks after. */
  readonly onElsewhere: () => void
}

/** From nothing to a model on this computer that agents can use. */
export function ConnectLocalRuntime({ kind, name, onBack, onConnected, onElsewhere }: ConnectLocalRuntimeProps) {
  const t = useText()
  const state = useLocalModels()
  const connect = () =>
    run(async () => {
      await hostBridge.maker.localRuntimeConnect(kind)
      onConnected({ id: MANAGED_PROVIDER_IDS[kind], name })
    })
  return (
    <>
      <SubpageHeader
        title={name}
        text={t('settings.providers.connect.localText')}
        mark={<ProviderMark name={name} kind="local" />}
        backLabel={t('settings.providers.connect.back')}
        onBack={onBack}
      >
        {state?.runtimes[kind].models.length ? (
          <Button variant="primary" onClick={() => void connect()}>
            {t('settings.providers.local.use')}
          </Button>
        ) : null}
      </SubpageHeader>
      <LocalRuntimeView kind={kind} state={state} />
      <Button variant="quiet" className={styles.elsewhere} onClick={onElsewhere}>
        {t('settings.providers.local.elsewhere')}
      </Button>
    </>
  )
}
