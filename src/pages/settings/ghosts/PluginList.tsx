/*
 * Lists the installed plug-ins with a search and a switch for each, and installs more from a
 * package. The order is made by orderPlugins out of the plug-ins, the host's suggestions and the
 * unread news; the search filters afterwards and keeps it. Where nothing is installed an empty
 * state stands in place of search and list, while RemovedPlugins is rendered either way. Opening,
 * installing and restoring are reported to the parent, which owns the plug-ins and their states.
 */
import type { GhostUnread } from '@marnu/maker-shared/channels'
import type { GhostState, InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { FolderOpen, Puzzle } from 'lucide-react'
import { useMemo, useState } from 'react'
import { installFromPackage, pickPackage } from '../../common/plugins/installPlugin'
import { PluginIcon } from '../../common/plugins/PluginIcon'
import { useHostAnswer } from '../../common/useHostAnswer'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { ghostUnread } from '../../stores/ghostUnread'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { SearchInput } from '../../ui/SearchInput'
import { SettingGroup } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'
import { orderPlugins } from './orderPlugins'
import { describeState } from './pluginStates'
import styles from './plugins.module.css'
import { RemovedPlugins } from './RemovedPlugins'
import { switchPlugin } from './switchPlugin'

interface PluginListProps {
  readonly plugins: readonly InstalledGhostView[]
  /**
   * Found by the key of the plug-in; one without an entry here is shown as asleep.
   */
  readonly states: Readonly<Record<string, GhostState>>
  readonly onOpen: (key: string) => void
  /** Undefined when nothing came of it. */
  readonly onInstalled: (plugin: InstalledGhostView | undefined) => void
  /** It is back in the list, and the button that did it is gone. */
  readonly onRestored: (key: string) => void
}

/** What is installed, and the way to more. */
export function PluginList({ plugins, states, onOpen, onInstalled, onRestored }: PluginListProps) {
  const t = useText()
  const [searched, setSearched] = useState('')
  // May still be undefined when the list is first drawn, and goes to orderPlugins like that.
  const { answer: use } = useHostAnswer(hostBridge.ghosts.suggestions, hostBridge.ghosts.onChanged)
  const unread = useStore(ghostUnread)
  // Typing in the search renders the list again but changes none of the three, so the order is not
  // worked out anew for each letter.
  const ordered = useMemo(() => orderPlugins(plugins, use, unread), [plugins, use, unread])
  // Every text includes the empty string, so a search that is empty or only spaces finds all
  // plug-ins.
  const word = searched.trim().toLowerCase()
  // The line break keeps a match from running from the name into the description: "Note" with the
  // description "Book list" is not found by "notebook".
  const found = ordered.filter(({ manifest: { name, description = '' } }) =>
    `${name}\n${description}`.toLowerCase().includes(word),
  )
  const openPackage = async () => {
    const filePath = await pickPackage()
    // When no file was picked the parent hears nothing. An installation that was tried is reported
    // in any case, with undefined if it brought no plug-in.
    if (filePath !== undefined) onInstalled(await installFromPackage(filePath))
  }
  // Made once for two places, the empty state and the bar with the search. They exclude each
  // other, so there is one such button at a time.
  const openButton = (
    <Button variant="primary" icon={<FolderOpen size={14} />} onClick={() => void openPackage()}>
      {t('settings.ghosts.openPackage')}
    </Button>
  )
  return (
    <>
      <p className={styles.intro}>{t('settings.ghosts.intro')}</p>
      {!plugins.length && (
        <EmptyState
          icon={<Puzzle size={28} />}
          title={t('settings.ghosts.empty')}
          text={t('settings.ghosts.emptyText')}
          actions={openButton}
        />
      )}
      {plugins.length > 0 && (
        <>
          <div className={styles.bar}>
            <SearchInput
              label={t('settings.ghosts.search')}
              value={searched}
              onValueChange={setSearched}
              className={styles.search}
            />
            {openButton}
          </div>
          <SettingGroup>
            {found.map((plugin) => (
              <PluginRow
                key={plugin.key}
                plugin={plugin}
                state={states[plugin.key] ?? 'asleep'}
                news={unread.find(({ ghostKey }) => ghostKey === plugin.key)}
                onOpen={() => onOpen(plugin.key)}
              />
            ))}
            {!found.length && <p className={styles.note}>{t('settings.ghosts.noneFits')}</p>}
          </SettingGroup>
        </>
      )}
      <RemovedPlugins plugins={plugins} onRestored={onRestored} />
    </>
  )
}

interface PluginRowProps {
  readonly plugin: InstalledGhostView
  readonly state: GhostState
  /**
   * When there is some, the row gets a mark, and the news takes the place of the description
   * unless there is a problem to tell.
   */
  readonly news: GhostUnread | undefined
  readonly onOpen: () => void
}

/**
 * The second line has one text: a problem first, then the summary of the news, then the plain word
 * for news, and last the description. The switch stands beside the button that opens the plug-in
 * and not inside it, because a button may not hold another control and a click on the switch would
 * open the page as well.
 */
function PluginRow({ plugin, state, news, onOpen }: PluginRowProps) {
  const t = useText()
  const { key, manifest, isEnabled, iconDataUrl } = plugin
  const name = visibleText(manifest.name)
  const description = visibleText(manifest.description ?? '')
  // Must be null or undefined when there is nothing to tell: an empty string would pass the ??
  // below and leave the line blank.
  const problem = describeState(t, plugin, state)
  return (
    <div className={styles.row}>
      <button type="button" data-plugin={key} className={styles.open} onClick={onOpen}>
        <PluginIcon manifest={manifest} iconDataUrl={iconDataUrl} />
        <span className={styles.words}>
          <span>{name}</span>
          <span className={problem ? styles.problem : styles.hint}>
            {problem ?? (visibleText(news?.summary ?? '') || (news && t('plugins.news')) || description)}
          </span>
        </span>
        {news && <span className={styles.news}>{t('plugins.news')}</span>}
      </button>
      <Switch
        aria-label={t('settings.ghosts.switch', { name })}
        checked={isEnabled}
        onCheckedChange={(isOn) => void switchPlugin(plugin, isOn)}
      />
    </div>
  )
}
