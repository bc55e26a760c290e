/*
 * Sets up a model runtime on this computer and connects it as a provider. The state of the local
 * models feeds both the view of the runtime and the header, where the button to connect appears
 * once this runtime has a model. Connecting goes through the host, and the parent is told
 * afterwards. A server that the user runs is offered separately and leads to onElsewhere, as does
 * the quiet button at the end.
 */
import { type LocalRuntimeKind, MANAGED_PROVIDER_IDS } from '@marnu/maker-shared/channels/localModels'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { useMemo } from 'react'
import { tellFailure } from '../../../common/tellFailure'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { SettingGroup } from '../../../ui/SettingRow'
import type { ConnectProviderProps } from '../ConnectProvider'
import { ProviderMark } from '../ProviderMark'
import { SubpageHeader } from '../SubpageHeader'
import { useRunningServers } from '../useRunningServers'
import { LocalRuntimeView } from './LocalRuntimeView'
import styles from './localModels.module.css'
import { useLocalModels } from './useLocalModels'

/**
 * Both callbacks have the types of the general connect page, so a change there reaches this one.
 */
interface ConnectLocalRuntimeProps extends Pick<ConnectProviderProps, 'onBack' | 'onConnected'> {
  readonly kind: LocalRuntimeKind
  readonly preset: ProviderPreset
  readonly name: string
  /** For a server that somebody else looks after. */
  readonly onElsewhere: () => void
}

/** From nothing to a model on this computer that agents can use. */
export function ConnectLocalRuntime(props: ConnectLocalRuntimeProps) {
  const { kind, preset, name, onBack, onConnected, onElsewhere } = props
  const t = useText()
  // Can be undefined, so the header asks for the models with care and shows no button until there
  // are some.
  const state = useLocalModels()
  // Keeps one array between renders; an inline one would be a new argument for the hook each time.
  const presets = useMemo(() => [preset], [preset])
  // Ollama is the same for everybody; the app's llama.cpp has an address of its own.
  const hasOwnServer = useRunningServers(kind === 'llama-cpp' ? presets : undefined).has(preset.id)
  const connect = () =>
    tellFailure(async () => {
      // The parent hears of the provider only after the host has connected it. If this throws,
      // onConnected is skipped and the failure is left to tellFailure.
      await hostBridge.maker.localRuntimeConnect(kind)
      // The id is looked up by kind, as the host's answer isn't used; the name is the one in the
      // title.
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
      {hasOwnServer && (
        <SettingGroup>
          <div className={styles.runtime}>
            <p className={styles.words}>{t('settings.providers.local.ownServer')}</p>
            <Button onClick={onElsewhere}>{t('settings.providers.connect.connect')}</Button>
          </div>
        </SettingGroup>
      )}
      <LocalRuntimeView kind={kind} state={state} />
      <Button variant="quiet" className={styles.elsewhere} onClick={onElsewhere}>
        {t('settings.providers.local.elsewhere')}
      </Button>
    </>
  )
}
