import { ArrowLeft } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { Suspense, useCallback, useRef } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { lastPath, useRouteHistory } from '../common/RouteHistory'
import { useText } from '../texts'
import styles from './SettingsScreen.module.css'
import { SETTINGS_SECTIONS } from './sections'
import { useSettingsEscape } from './useSettingsEscape'

/** The settings fill the window: their tabs stand where the sidebar is, the chosen one beside them. */
export function SettingsScreen() {
  const t = useText()
  const navigate = useNavigate()
  const history = useRouteHistory()
  const [query, setQuery] = useSearchParams()
  const container = useRef<HTMLDivElement>(null)
  const [first] = SETTINGS_SECTIONS
  const chosen = SETTINGS_SECTIONS.find(({ id }) => id === query.get('tab')) ?? first

  const close = useCallback(() => void navigate(lastPath(history)), [navigate, history])
  useSettingsEscape(container, close)

  return (
    <Tabs.Root
      ref={container}
      value={chosen.id}
      onValueChange={(tab) => setQuery({ tab }, { replace: true })}
      orientation="vertical"
      className={styles.screen}
      data-headerless
    >
      <div className={styles.side}>
        <button type="button" onClick={close} className={styles.back}>
          <ArrowLeft size={16} />
          {t('settings.back')}
        </button>
        <Tabs.List aria-label={t('settings.title')} className={styles.tabs}>
          {SETTINGS_SECTIONS.map(({ id, titleKey, icon: Icon }) => (
            <Tabs.Trigger
              key={id}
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
      </div>
      <Tabs.Content
        key={chosen.id}
        value={chosen.id}
        id={`settings-panel-${chosen.id}`}
        aria-labelledby={`settings-tab-${chosen.id}`}
        className={styles.panel}
      >
        <main className={styles.column}>
          <h1 className={styles.title}>{t(chosen.titleKey)}</h1>
          <Suspense>
            <chosen.Panel />
          </Suspense>
        </main>
      </Tabs.Content>
    </Tabs.Root>
  )
}
