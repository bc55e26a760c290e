import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { Check, Star } from 'lucide-react'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import styles from './ModelSelector.module.css'
import { effortName } from './modelDefaults'
import type { ModelListItem } from './modelRows'

interface ModelOptionProps {
  readonly id: string
  readonly item: ModelListItem
  readonly isMarked: boolean
  readonly isSelected: boolean
  readonly isStarred: boolean
  readonly hasManyProviders: boolean
  readonly onMark: () => void
  readonly onActivate: () => void
  readonly onToggleStar: () => void
}

const starKeys = hostBridge.platform === 'darwin' ? '⌘D' : 'Ctrl+D'

/** One line of the list. Its star can be set by the keyboard, too. */
export function ModelOption(props: ModelOptionProps) {
  const { id, item, isMarked, isSelected, isStarred, hasManyProviders, onMark, onActivate, onToggleStar } = props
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
      onPointerMove={onMark}
      onClick={onActivate}
    >
      {isPlain ? (
        <>
          <span className={styles.name} title={item.row.modelId}>
            {item.row.name}
          </span>
          {item.kind === 'favorite' && (
            <span className={styles.setting}>{settingOf(t, item, hasManyProviders).join(' · ')}</span>
          )}
          {(isStarred || isMarked) && (
            // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: the search field has the key for it.
            <span
              data-starred={isStarred || undefined}
              title={t(isStarred ? 'composer.model.unstar' : 'composer.model.star', { keys: starKeys })}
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

/** What a favourite is more than its model. */
function settingOf(
  t: Translate,
  { row, favorite }: Extract<ModelListItem, { kind: 'favorite' }>,
  hasManyProviders: boolean,
): readonly string[] {
  const { effort, fast, agent } = favorite
  const entry = row.entries.get(fromStoredAgentKind(agent))
  return [
    ...(hasManyProviders ? [row.provider.name] : []),
    ...(effort ? [effortName(t, entry, effort)] : []),
    ...(fast ? [t('composer.effort.fast')] : []),
  ]
}
