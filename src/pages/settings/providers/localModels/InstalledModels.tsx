import {
  type FetchingRuntimeKind,
  isFetchingRuntime,
  type LocalModel,
  type LocalModelState,
  type LocalRuntimeKind,
} from '@marnu/maker-shared/channels/localModels'
import { Ellipsis, MemoryStick, Trash2 } from 'lucide-react'
import { tellFailure } from '../../../common/tellFailure'
import { hostBridge } from '../../../host'
import { sizeLabel } from '../../../sizeLabels'
import { useText } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import { IconButton } from '../../../ui/IconButton'
import { Menu, type MenuEntry } from '../../../ui/Menu'
import { SettingGroup } from '../../../ui/SettingRow'
import styles from './localModels.module.css'
import { PullRow } from './PullRow'
import { RUNTIME_NAMES } from './runtimeNames'

interface InstalledModelsProps {
  readonly kind: LocalRuntimeKind
  readonly state: LocalModelState
}

/** What is on the disk, and what is on its way there. */
export function InstalledModels({ kind, state }: InstalledModelsProps) {
  const t = useText()
  const { models } = state.runtimes[kind]
  const pulls = state.pulls.filter(({ runtime }) => runtime === kind)
  if (!models.length && !pulls.length) return null
  return (
    <SettingGroup title={t('settings.providers.local.installed')}>
      <ul>
        {pulls.map((pull) => (
          <PullRow key={pull.name} pull={pull} />
        ))}
        {models.map((model) => (
          <InstalledModel key={model.id} kind={kind} model={model} />
        ))}
      </ul>
    </SettingGroup>
  )
}

function InstalledModel({ kind, model }: { readonly kind: LocalRuntimeKind; readonly model: LocalModel }) {
  const t = useText()
  const { id, name, sizeBytes, isLoaded, hasShortContext } = model
  const size = sizeLabel(sizeBytes)
  const remove = async (runtime: FetchingRuntimeKind) => {
    const confirmed = await confirm({
      title: t('settings.providers.local.removeQuestion', { name }),
      description: t('settings.providers.local.removeText', { size }),
      confirmText: t('settings.providers.local.remove'),
      destructive: true,
    })
    if (confirmed) await tellFailure(() => hostBridge.maker.localModelRemove(runtime, id))
  }
  const entries: MenuEntry[] = [
    {
      label: t(`settings.providers.local.${isLoaded ? 'unload' : 'load'}`),
      icon: <MemoryStick size={14} />,
      onSelect: () => void tellFailure(() => hostBridge.maker.localModelLoad(kind, id, !isLoaded)),
    },
  ]
  // Whoever fetches the models deletes them, too.
  if (isFetchingRuntime(kind)) {
    const label = t('settings.providers.local.remove')
    const onSelect = () => void remove(kind)
    entries.push({ kind: 'separator' }, { label, icon: <Trash2 size={14} />, danger: true, onSelect })
  }
  return (
    <li className={styles.row}>
      <span className={styles.words}>
        <span className={styles.name}>{name}</span>
        <span className={styles.note}>
          {isLoaded ? `${size} · ${t('settings.providers.local.loaded')}` : size}
          {hasShortContext && (
            <span className={styles.warning}>
              {t('settings.providers.local.shortContext', { program: RUNTIME_NAMES[kind] })}
            </span>
          )}
        </span>
      </span>
      <Menu align="end" entries={entries}>
        <IconButton label={t('settings.providers.models.options', { name })} icon={<Ellipsis size={16} />} />
      </Menu>
    </li>
  )
}
