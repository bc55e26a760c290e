import { ArrowLeft } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { Suspense, useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useLocation, useNavigate, useSearchParams } from 'react-router'
import { lastPath, useRouteHistory } from '../common/RouteHistory'
import { ViewBoundary } from '../common/ViewBoundary'
import { useText } from '../texts'
import { useMediaQuery } from '../ui/useMediaQuery'
import styles from './SettingsScreen.module.css'
import { SettingsSearch } from './search/SettingsSearch'
import { useSettingTarget } from './search/useSettingTarget'
import { SETTINGS_SECTIONS } from './sections'
import { useSettingsEscape } from './useSettingsEscape'

/** The settings fill the window: their tabs stand where the sidebar is, the chosen one beside them. */
export function SettingsScreen() {
  const t = useText()
  const navigate = useNavigate()
  const history = useRouteHistory()
  const [query, setQuery] = useSearchParams()
  const container = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLElement>(null)
  const [searched, setSearched] = useState('')
  const [first] = SETTINGS_SECTIONS
  const chosen = SETTINGS_SECTIONS.find(({ id }) => id === query.get('tab')) ?? first

  const close = useCallback(() => void navigate(lastPath(history)), [navigate, history])
  useSettingsEscape(container, close)
  useSettingTarget(panel, query.get('section'), useLocation().key)
  // In a small window the tabs stand above.
  const isSmall = useMediaQuery('(max-width: 719px)')
  const chosenTab = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (document.activeElement === document.body) chosenTab.current?.focus({ preventScroll: true })
  }, [])

  return (
    <Tabs.Root
      ref={container}
      value={chosen.id}
      onValueChange={(tab) => setQuery({ tab }, { replace: true })}
      orientation={isSmall ? 'horizontal' : 'vertical'}
      className={styles.screen}
      data-headerless
    >
      <nav aria-label={t('settings.title')} className={styles.side}>
        <button type="button" onClick={close} className={styles.back}>
          <ArrowLeft size={16} />
          {t('settings.back')}
        </button>
        <SettingsSearch
          query={searched}
          onQueryChange={setSearched}
          onChoose={({ tab, titleKey }) => {
            flushSync(() => setSearched(''))
            setQuery({ tab, section: titleKey }, { replace: true, flushSync: true })
            // The setting takes the focus on as soon as it is there.
            chosenTab.current?.focus()
          }}
        />
        <Tabs.List aria-label={t('settings.title')} className={styles.tabs} hidden={searched.trim() !== ''}>
          {SETTINGS_SECTIONS.map(({ id, titleKey, icon: Icon }) => (
            <Tabs.Trigger
              key={id}
              ref={id === chosen.id ? chosenTab : undefined}
              value={id}
              id={`settings-tab-${id}`}
              aria-controls={`settings-panel-${id}`}
              className={styles.tab}
            >
              <Icon size={16} />
              <span>{t(titleKey)}</span>
            </Tabs.Trigger>
          ))}
        </Tabs.List>
      </nav>
      <main key={chosen.id} ref={panel} className={styles.main}>
        <Tabs.Content
          value={chosen.id}
          id={`settings-panel-${chosen.id}`}
          aria-labelledby={`settings-tab-${chosen.id}`}
          className={styles.column}
        >
          <h1 className={styles.title}>{t(chosen.titleKey)}</h1>
          <ViewBoundary compact>
            <Suspense>
              <chosen.Panel />
            </Suspense>
          </ViewBoundary>
        </Tabs.Content>
      </main>
    </Tabs.Root>
  )
}
