/*
 * Lists the providers it is given, each as a button that opens it beside a switch that turns it on
 * or off. The two are siblings in the row, so using the switch does not open the provider. The
 * status under each name comes from the provider's state and the stored model visibility.
 * Switching goes through setSuspended to the host, and the switch follows the provider prop, not a
 * state of its own.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { ChevronRight, Plus } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { addressesOf } from '../../common/ProviderLogo'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { modelVisibility } from '../../stores/modelVisibility'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'
import { ProviderMark } from './ProviderMark'
import { modelRows } from './providerModelRows'
import { markOf } from './providerState'
import styles from './providers.module.css'

interface ProviderListProps {
  readonly providers: readonly ProviderView[]
  /** Gets the focus back. */
  readonly lastOpened: string | undefined
  /**
   * Gets the provider's id, the same value that comes back as lastOpened when the list is shown
   * again.
   */
  readonly onOpen: (id: string) => void
  readonly onAdd: () => void
  readonly onImport: () => void
}

export function ProviderList({ providers, lastOpened, onOpen, onAdd, onImport }: ProviderListProps) {
  const t = useText()
  const list = useRef<HTMLUListElement>(null)
  // Runs after the rows are in the document, on mount and whenever lastOpened changes. The
  // attribute sits on the row's button, which can take the focus. If that provider is no longer in
  // the list, the query finds nothing and the focus stays where it is.
  useEffect(() => {
    if (lastOpened) list.current?.querySelector<HTMLElement>(`[data-provider="${lastOpened}"]`)?.focus()
  }, [lastOpened])
  return (
    <SettingGroup
      hint={t('settings.providers.text')}
      action={
        <div className={styles.actions}>
          <Button onClick={onImport}>{t('settings.providers.import.open')}</Button>
          <Button variant="primary" icon={<Plus size={14} />} onClick={onAdd}>
            {t('settings.providers.add')}
          </Button>
        </div>
      }
    >
      <ul ref={list}>
        {providers.map((provider) => (
          <ProviderRow key={provider.id} provider={provider} onOpen={() => onOpen(provider.id)} />
        ))}
      </ul>
    </SettingGroup>
  )
}

function ProviderRow({ provider, onOpen }: { readonly provider: ProviderView; readonly onOpen: () => void }) {
  const { name, suspended } = provider
  return (
    <li className={styles.row}>
      <button type="button" data-provider={provider.id} onClick={onOpen} className={styles.rowButton}>
        <ProviderMark name={name} kind={markOf(provider)} addresses={addressesOf(provider)} />
        <span className={styles.words}>
          <span className={styles.name}>{name}</span>
          <ProviderStatus provider={provider} />
        </span>
        <ChevronRight size={16} className={styles.arrow} />
      </button>
      <Switch aria-label={name} checked={!suspended} onCheckedChange={(on) => void setSuspended(provider, !on)} />
    </li>
  )
}

/** Whether it works, and how much of it is used. */
function ProviderStatus({ provider }: { readonly provider: ProviderView }) {
  const t = useText()
  const overrides = useStore(modelVisibility)
  const { agents, connected, suspended, source, loginRefused, problem, sharedBy } = provider
  // The first matching state wins, so the order ranks them: a provider that is switched off says
  // only that, even if its key is missing or its login was refused.
  if (suspended) return <span className={styles.note}>{t('settings.providers.state.off')}</span>
  if (sharedBy?.isPaused) {
    return <span className={styles.warning}>{t('providerShare.received.isPaused', { name: sharedBy.name })}</span>
  }
  // A provider with source 'user' is described as lacking its key; any other source is described
  // as signed out.
  if (!connected) {
    const state = source === 'user' ? 'keyMissing' : 'signedOut'
    return <span className={styles.warning}>{t(`settings.providers.state.${state}`)}</span>
  }
  if (loginRefused) return <span className={styles.warning}>{t('settings.providers.state.refused')}</span>
  if (problem) {
    return (
      <span className={styles.warning}>
        {t('settings.providers.state.problem', { detail: visibleText(problem.detail) })}
      </span>
    )
  }
  // What an organisation has for pictures alone.
  if (!agents.length) return <span className={styles.note}>{t('media.models.title')}</span>
  // Models not meant for sessions are left out before counting, so both numbers speak of the same
  // set. With 12 rows, 10 of them for sessions and 4 of those shown, the text gets shown 4 and
  // count 10.
  const rows = modelRows(provider, overrides).filter(({ isForSessions }) => isForSessions)
  const shown = rows.filter(({ isShown }) => isShown).length
  if (!rows.length) return <span className={styles.warning}>{t('settings.providers.state.noModels')}</span>
  return <span className={styles.note}>{t('settings.providers.state.models', { shown, count: rows.length })}</span>
}

/**
 * Takes the wanted suspended state, the opposite of what a switch reports: turning a switch on
 * gives on = true and calls this with false. The provider's detail page uses it too.
 */
export async function setSuspended({ id }: ProviderView, suspended: boolean): Promise<void> {
  await tellFailure(() => hostBridge.maker.setProviderSuspended(id, suspended))
}
