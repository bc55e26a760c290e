import { isUsedUp, windowsOfModel } from '@marnu/maker-shared/subscriptionUsage'
import { Check, Star } from 'lucide-react'
import { AGENT_NAMES } from '../../common/agentNames'
import { hasQuota } from '../../common/quota/subscriptions'
import { keyLabel, MESSAGE_KEYS } from '../../common/viewKeys'
import { useSubscriptionUsage } from '../../stores/subscriptionUsage'
import { type Translate, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import styles from './ModelSelector.module.css'
import { effortName } from './modelDefaults'
import type { ModelListItem } from './modelRows'
import { isCustomized, type ModelItem, type RowPick } from './rowSettings'

interface ModelOptionProps {
  readonly id: string
  readonly item: ModelListItem
  /** How it would run, for a model. */
  readonly pick: RowPick | undefined
  readonly isMarked: boolean
  readonly isSelected: boolean
  readonly isStarred: boolean
  readonly hasManyProviders: boolean
  readonly onMark: () => void
  readonly onActivate: () => void
  readonly onToggleStar: () => void
}

/** One line of the list. Its star can be set by the keyboard, too. */
export function ModelOption(props: ModelOptionProps) {
  const { id, item, pick, isMarked, isSelected, isStarred, hasManyProviders, onMark, onActivate, onToggleStar } = props
  const t = useText()
  const isPlain = item.kind !== 'more'
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the search field has the focus and the keys.
    <div
      id={id}
      role="option"
      aria-selected={isSelected}
      data-marked={isMarked || undefined}
      className={classNames(styles.option, !isPlain && styles.more)}
      // On the way to the panel the pointer crosses other lines.
      onPointerMove={({ movementX, movementY }) => Math.abs(movementX) > Math.abs(movementY) * 2 || onMark()}
      onClick={onActivate}
    >
      {isPlain ? (
        <>
          <span className={styles.name} title={item.row.modelId}>
            {item.row.name}
          </span>
          <ReachedLimit item={item} />
          {pick && <span className={styles.setting}>{settingOf(t, item, pick, hasManyProviders).join(' · ')}</span>}
          {(isStarred || isMarked) && !item.row.computer && (
            // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: the search field has the key for it.
            <span
              data-starred={isStarred || undefined}
              title={t(isStarred ? 'composer.model.unstar' : 'composer.model.star', {
                keys: keyLabel(MESSAGE_KEYS.star),
              })}
              className={styles.star}
              onClick={(event) => {
                event.stopPropagation()
                onToggleStar()
              }}
            >
              <Star size={14} />
            </span>
          )}
          <span className={styles.check}>{isSelected && <Check size={14} />}</span>
        </>
      ) : (
        t('composer.model.more', { count: item.hidden })
      )}
    </div>
  )
}

/** What the heading doesn't say: it tells only of what holds for all models. */
function ReachedLimit({ item: { kind, row } }: { readonly item: ModelItem }) {
  const t = useText()
  const usage = useSubscriptionUsage(hasQuota(row.provider) && !row.computer ? row.provider.id : undefined)
  const reached = usage && windowsOfModel(usage, row.modelId, Date.now()).filter(isUsedUp)
  if (!reached?.some(({ models }) => models || kind === 'favorite')) return null
  return <span className={styles.reached}>{t('settings.providers.usage.usedUp')}</span>
}

/** What is not plain about it: where a favourite comes from, and what the user has set. */
function settingOf(t: Translate, item: ModelItem, pick: RowPick, hasManyProviders: boolean): readonly string[] {
  const { row, kind } = item
  const { agent, effort, fastMode } = pick
  const isSet = kind === 'favorite' || isCustomized(row, pick)
  return [
    ...(kind === 'favorite' && hasManyProviders ? [row.provider.name] : []),
    ...(agent === row.recommended ? [] : [AGENT_NAMES[agent]]),
    ...(isSet && effort ? [effortName(t, row.entries.get(agent), effort)] : []),
    ...(fastMode ? [t('composer.effort.fast')] : []),
  ]
}
