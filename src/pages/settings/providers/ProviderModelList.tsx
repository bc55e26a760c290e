/*
 * Shows a provider's models in groups, with a search and switches for one model or for all that
 * were found. Rows are worked out anew on each render from the provider and the stored visibility,
 * then narrowed by the query and grouped. Every switch, single or collective, ends in the same
 * show function, which writes to the store; the subscription to that store brings the result back
 * into the rows.
 */
import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { modelVisibility } from '../../stores/modelVisibility'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SearchInput } from '../../ui/SearchInput'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import { AddModelsDialog } from './AddModelsDialog'
import { Model } from './Model'
import { setModelsDisabled } from './ownTouches'
import {
  groupRows,
  modelRows,
  OTHER_WORK,
  type ProviderModelRow,
  searchRows,
  targetsOf,
  UNKNOWN_MAKER,
} from './providerModelRows'
import styles from './providers.module.css'

interface ModelListProps {
  readonly provider: ProviderView
  readonly custom: CustomProviderConfig | undefined
  readonly searched: string | undefined
  readonly isRefreshing: boolean
  readonly onRefresh: () => void
}

/**
 * Compared with the number of all models, not of those found, so the field does not vanish while a
 * query narrows the list. With 8 models there is no field, with 9 there is.
 */
const searchFrom = 9

/** The models of a provider, each with a switch: those that are on can be chosen for sessions. */
export function ModelList({ provider, custom, searched = '', isRefreshing, onRefresh }: ModelListProps) {
  const t = useText()
  const overrides = useStore(modelVisibility)
  // The searched model is only the starting value; from then on the query belongs to the search
  // field.
  const [query, setQuery] = useState(searched)
  const [isAdding, setAdding] = useState(false)
  const all = modelRows(provider, overrides)
  const found = searchRows(all, query)
  // The length check is needed because every() is true for an empty list, which would count no
  // matches as all shown.
  const areAllShown = found.length > 0 && found.every(({ isShown }) => isShown)
  // Works on the rows it is given, so the collective button changes only what the search found and
  // leaves hidden matches alone.
  const show = async (rows: readonly ProviderModelRow[], shown: boolean) => {
    // Only barred rows need the extra step, and only when showing: the bar is lifted before they
    // are made visible. Hiding leaves it in place. For three rows with one barred, one row's model
    // ids go to setModelsDisabled, but all three rows go to setModelsVisible.
    const barred = targetsOf(rows.filter(({ isBarred }) => isBarred)).map(({ modelId }) => modelId)
    if (shown && barred.length) await setModelsDisabled?.(provider.id, barred, false)
    const stored = await modelVisibility.setModelsVisible(provider.id, targetsOf(rows), shown)
    // The store reports failure by a falsy result here, so it must be checked for the user to hear
    // of it.
    if (!stored) notices.error(t('settings.saveFailed'))
  }

  return (
    <section aria-label={t('settings.providers.models.title')} className={styles.models}>
      <header className={styles.modelsHeader}>
        <div className={styles.words}>
          <h3 className={styles.groupTitle}>{t('settings.providers.models.title')}</h3>
          <p className={styles.note}>{t('settings.providers.models.text')}</p>
        </div>
        {isRefreshing && all.length > 0 && <Spinner label={t('settings.providers.models.refreshing')} />}
        {found.length > 1 && (
          <Button size="small" variant="quiet" onClick={() => void show(found, !areAllShown)}>
            {t(areAllShown ? 'settings.providers.models.hideAll' : 'settings.providers.models.showAll')}
          </Button>
        )}
        {custom && !runtimeOfProvider(provider.id) && (
          <Button size="small" icon={<Plus size={14} />} onClick={() => setAdding(true)}>
            {t('settings.providers.models.add')}
          </Button>
        )}
      </header>
      {all.length >= searchFrom && (
        <SearchInput
          label={t('settings.providers.models.search')}
          placeholder={t('settings.providers.models.searchPlaceholder', { count: all.length })}
          value={query}
          onValueChange={setQuery}
        />
      )}
      {found.length ? (
        groupRows(found).map(({ key, label, rows }) => (
          <div key={key}>
            {groupTitle(t, key, label)}
            <ul className={styles.card}>
              {rows.map((row) => (
                <Model key={row.id} row={row} provider={provider} custom={custom} onShow={show} />
              ))}
            </ul>
          </div>
        ))
      ) : (
        <div className={styles.nothing}>
          {t(all.length ? 'settings.providers.models.noMatch' : 'settings.providers.models.none')}
          {!all.length && (
            <Button busy={isRefreshing} onClick={onRefresh}>
              {t('settings.providers.detail.refresh')}
            </Button>
          )}
        </div>
      )}
      {isAdding && custom && <AddModelsDialog config={custom} onClosed={() => setAdding(false)} />}
    </section>
  )
}

function groupTitle(t: Translate, key: string, label: string | undefined) {
  // The group for other work has a fixed title, even if it carries a label. Otherwise the label
  // wins, and the unknown maker gets a general title only when it has none. Any other group
  // without a label gets no heading.
  const title =
    key === OTHER_WORK
      ? t('settings.providers.models.otherWork')
      : (label ?? (key === UNKNOWN_MAKER ? t('settings.providers.models.others') : undefined))
  return title && <h4 className={styles.makerTitle}>{title}</h4>
}
