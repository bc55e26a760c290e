/*
 * Shows a search field and, once more than blanks are typed, the settings that match. Answers from
 * the host and the account decide which entries enter the index, which is kept between renders,
 * while the query runs over it on each render. The query belongs to the caller: it comes in as a
 * prop and changes go out through onQueryChange. Field and list pass the focus to each other,
 * ArrowDown one way and Escape back.
 */
import { useMemo, useRef } from 'react'
import { CursorList, type CursorListHandle } from '../../common/list/CursorList'
import { useAppShortcut } from '../../common/shortcuts'
import { offersUpdates } from '../../common/updates/updateStatus'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { account } from '../../stores/account'
import { useText } from '../../texts'
import { EmptyState } from '../../ui/EmptyState'
import { SearchInput } from '../../ui/SearchInput'
import { useStore } from '../../ui/useStore'
import { SETTINGS_SECTIONS } from '../sections'
import styles from './SettingsSearch.module.css'
import { buildSettingsSearchIndex, searchSettings } from './searchSettings'
import { SETTINGS_SEARCH_ENTRIES, type SettingsSearchEntry } from './settingEntries'

const ROW_HEIGHT = 44
const tabTitles = new Map(SETTINGS_SECTIONS.map(({ id, titleKey }) => [id as string, titleKey]))

interface SettingsSearchProps {
  readonly query: string
  readonly onQueryChange: (query: string) => void
  readonly onChoose: (entry: SettingsSearchEntry) => void
}

/** Finds a setting by what it is called, in the user's language and in English. */
export function SettingsSearch({ query, onQueryChange, onChoose }: SettingsSearchProps) {
  const t = useText()
  const field = useRef<HTMLInputElement>(null)
  // Null while nothing is found, because the list is mounted only with results.
  const list = useRef<CursorListHandle>(null)
  const { answer: meaning } = useHostAnswer(hostBridge.semanticSearch.read)
  const { answer: offers } = useHostAnswer(hostBridge.privacy.getOffers)
  // One offer is enough. Until the host has answered, offers is undefined and this is false.
  const canReport = Boolean(offers?.heartbeat || offers?.analytics || offers?.logs)
  const canSignIn = useStore(account, ({ isOffered }) => isOffered)
  const { answer: hasRelay = false } = useHostAnswer(hostBridge.hookControl.isOffered)
  // The platform and offersUpdates are no dependencies, since they come from modules and not from
  // the state of this component.
  const documents = useMemo(
    () =>
      buildSettingsSearchIndex(
        SETTINGS_SEARCH_ENTRIES,
        (key, language) => (language === 'en' ? t(key, { lng: 'en' }) : t(key)),
        tabTitles,
        {
          platform: hostBridge.platform,
          canSearchByMeaning: Boolean(meaning),
          canReport,
          canSignIn,
          offersUpdates,
          hasRelay,
        },
      ),
    [t, meaning, canReport, canSignIn, hasRelay],
  )
  // Empty for a blank query, so Enter and ArrowDown then do nothing. Otherwise the first one is
  // what Enter chooses.
  const found = searchSettings(documents, query)
  useAppShortcut('find-in-page', () => {
    field.current?.focus()
    // With the old query selected, the next keystroke replaces it.
    field.current?.select()
    return true
  })
  return (
    <>
      <SearchInput
        className={styles.search}
        isQuiet
        ref={field}
        label={t('settingsSearch.label')}
        value={query}
        onValueChange={onQueryChange}
        onKeyDown={(event) => {
          // While an input method is composing, Enter accepts the suggested word and must not open
          // a setting.
          if (event.nativeEvent.isComposing) return
          const [best] = found
          if (event.key === 'Enter' && best) onChoose(best.entry)
          else if (event.key === 'ArrowDown' && best) list.current?.focus()
          else return
          // Reached only for a key that was used here; the others returned above and keep their
          // normal effect in the field.
          event.preventDefault()
        }}
      />
      {query.trim() && (
        <div className={styles.results}>
          {found.length ? (
            <CursorList
              key={query}
              ref={list}
              role="listbox"
              label={t('settingsSearch.results')}
              items={found.map((document) => ({ key: `${document.entry.tab} ${document.entry.titleKey}`, document }))}
              heightOf={() => ROW_HEIGHT}
              onOpen={({ document }) => onChoose(document.entry)}
              keys={() => ({ Escape: () => field.current?.focus() })}
              rowProps={() => ({ role: 'option', 'aria-selected': false })}
            >
              {({ document: { title, section, category } }) => (
                <span className={styles.result}>
                  <span>{title}</span>
                  <span className={styles.place}>
                    {[...new Set([category, section])].filter((name) => name && name !== title).join(' · ')}
                  </span>
                </span>
              )}
            </CursorList>
          ) : (
            <EmptyState compact title={t('settingsSearch.nothing')} text={t('settingsSearch.nothingText')} />
          )}
        </div>
      )}
    </>
  )
}
