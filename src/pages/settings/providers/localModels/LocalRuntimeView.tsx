import {
  isFetchingRuntime,
  type LocalModelState,
  type LocalRuntimeKind,
  type LocalRuntimeStatus,
} from '@marnu/maker-shared/channels/localModels'
import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { tellFailure } from '../../../common/tellFailure'
import { hostBridge } from '../../../host'
import { type Translate, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { SettingGroup } from '../../../ui/SettingRow'
import { Spinner } from '../../../ui/Spinner'
import { GetModels } from './GetModels'
import { InstalledModels } from './InstalledModels'
import styles from './localModels.module.css'
import { RuntimeInstall } from './RuntimeInstall'
import { RUNTIME_NAMES } from './runtimeNames'

const WEBSITES: Readonly<Record<LocalRuntimeKind, string>> = {
  ollama: 'https://ollama.com/download',
  'llama-cpp': 'https://github.com/ggml-org/llama.cpp/blob/master/docs/install.md',
  lmstudio: 'https://lmstudio.ai/download',
}

interface LocalRuntimeViewProps {
  readonly kind: LocalRuntimeKind
  readonly state: LocalModelState | undefined
  /** Stands between what is there and what there is to get. */
  readonly children?: ReactNode
}

/** A program that runs models on this computer: whether it does, its models, and how to get more. */
export function LocalRuntimeView({ kind, state, children }: LocalRuntimeViewProps) {
  const t = useText()
  if (!state) {
    return (
      <>
        <Spinner label={t('settings.providers.loading')} />
        {children}
      </>
    )
  }
  const runtime = state.runtimes[kind]
  const { problem } = runtime
  const canHold = runtime.kind !== 'absent'
  return (
    <>
      <SettingGroup>
        <div className={styles.runtime}>
          <div className={styles.words}>
            <p role="status">{stateText(t, runtime)}</p>
            {problem && (
              <div role="alert" className={styles.problem}>
                {t(`settings.providers.local.problem.${problem.code}`, { program: RUNTIME_NAMES[kind] })}
                {problem.detail && (
                  <details>
                    <summary>{t('settings.providers.import.detail')}</summary>
                    <p data-selectable>{problem.detail}</p>
                  </details>
                )}
              </div>
            )}
            {runtime.kind === 'absent' && !problem && (
              <p className={styles.note}>
                {t(`settings.providers.local.${isFetchingRuntime(kind) ? 'installText' : 'installElsewhere'}`)}
              </p>
            )}
          </div>
          <RuntimeActions kind={kind} runtime={runtime} />
        </div>
      </SettingGroup>
      {canHold && <InstalledModels kind={kind} state={state} />}
      {children}
      {canHold && isFetchingRuntime(kind) && <GetModels kind={kind} state={state} />}
      {canHold && !isFetchingRuntime(kind) && (
        <p className={styles.note}>{t('settings.providers.local.getElsewhere')}</p>
      )}
    </>
  )
}

function stateText(t: Translate, { kind, version }: LocalRuntimeStatus): string {
  if (kind === 'ready' && version) return t('settings.providers.local.state.readyVersion', { version })
  return t(`settings.providers.local.state.${kind}`)
}

function RuntimeActions({ kind, runtime }: { readonly kind: LocalRuntimeKind; readonly runtime: LocalRuntimeStatus }) {
  const t = useText()
  if (runtime.kind === 'absent' || runtime.installPercent !== undefined) {
    return (
      <div className={styles.actions}>
        {runtime.installPercent === undefined && (
          <Button
            variant="quiet"
            icon={<ExternalLink size={14} />}
            onClick={() => void hostBridge.openExternal(WEBSITES[kind])}
          >
            {t('settings.providers.local.website')}
          </Button>
        )}
        {isFetchingRuntime(kind) && <RuntimeInstall kind={kind} percent={runtime.installPercent} />}
      </div>
    )
  }
  if (runtime.kind === 'ready') {
    if (!runtime.isOurs) return null
    return (
      <Button onClick={() => void tellFailure(() => hostBridge.maker.localRuntimeStop(kind))}>
        {t('settings.providers.local.stop')}
      </Button>
    )
  }
  return (
    <Button
      busy={runtime.kind === 'starting'}
      onClick={() => void tellFailure(() => hostBridge.maker.localRuntimeStart(kind))}
    >
      {t('settings.providers.local.start')}
    </Button>
  )
}
