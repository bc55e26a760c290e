/*
 * Shows the settings as a screen of their own, with search and tabs beside the chosen panel. The
 * address holds the state: `tab` picks the section and `section` a setting within it, so choosing
 * a tab or a search result rewrites the query and the rest follows. Sections are gathered into
 * pages; a tab stands for a page, and a page with several sections offers them as buttons above
 * its panel. Pages that need the cloud are dropped when no account is offered, and pages whose
 * area isn't in use are hidden until the user asks for all.
 */
import { ArrowLeft } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { Fragment, Suspense, useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useLocation, useNavigate, useSearchParams } from 'react-router'
import { lastPath, useRouteHistory } from '../common/RouteHistory'
import { ViewBoundary } from '../common/ViewBoundary'
import { linkedDevices } from '../host'
import { account } from '../stores/account'
import { followInUse, inUse } from '../stores/inUse'
import { useText } from '../texts'
import { useMediaQuery } from '../ui/useMediaQuery'
import { useStore } from '../ui/useStore'
import styles from './SettingsScreen.module.css'
import { SettingsSearch } from './search/SettingsSearch'
import { useSettingTarget } from './search/useSettingTarget'
import { SETTINGS_PAGES, SETTINGS_SECTIONS, type SettingsTab } from './sections'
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
  const hasCloud = useStore(account, ({ isOffered }) => isOffered)
  const pages = SETTINGS_PAGES.filter(({ needsCloud = false }) => hasCloud || !needsCloud)
  const pageOf = (tab: SettingsTab) => pages.find(({ sections }) => sections.includes(tab))
  // The tab in the address counts only if such a section exists and an available page contains it.
  // An unknown id, or one whose page needs a cloud that isn't offered, falls back to the first
  // section.
  const chosen = SETTINGS_SECTIONS.find(({ id }) => id === query.get('tab') && pageOf(id)) ?? first
  const page = pageOf(chosen.id)
  // The frame, which follows it elsewhere, isn't there beside the settings.
  useEffect(followInUse, [])
  const hasDevices = useStore(linkedDevices, ({ link, devices }) => link?.remoteControlEnabled || devices.length > 1)
  const known = useStore(inUse())
  // Devices count as in use with remote control enabled, with more than one device linked, or with
  // known.hosts set.
  const areas = { ...known, devices: hasDevices || known.hosts }
  const [isAllShown, setAllShown] = useState(false)
  // The open page stays listed even when its area isn't in use, or an address leading there would
  // show a panel without a tab. Pages without an area are listed in any case.
  const listed = pages.filter((one) => isAllShown || one === page || !one.area || areas[one.area])
  // Sets the whole query, so a `section` left by an earlier search goes away. Replacing keeps a
  // walk through the tabs from filling the history.
  const go = (tab: string) => setQuery({ tab }, { replace: true })

  const close = useCallback(() => void navigate(lastPath(history)), [navigate, history])
  useSettingsEscape(container, close)
  // The location key is new with each navigation, even to the same address, so choosing the same
  // search result twice can be told from a mere render.
  useSettingTarget(panel, query.get('section'), useLocation().key)
  // In a small window the tabs stand above.
  const isSmall = useMediaQuery('(max-width: 719px)')
  const chosenTab = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // Takes the focus only when nothing else has it, so that a setting already focused by its
    // target keeps it.
    if (document.activeElement === document.body) chosenTab.current?.focus({ preventScroll: true })
  }, [])

  // The tabs work with pages, each named by its first section, so moving between sections of one
  // page leaves its tab selected. The main element is keyed by section instead, which mounts the
  // panel and its ViewBoundary anew on each change. A group heading appears where groupKey differs
  // from that of the page listed before, so pages of a group have to stand together in
  // SETTINGS_PAGES.
  return (
    <Tabs.Root
      ref={container}
      value={page?.sections[0] ?? chosen.id}
      onValueChange={go}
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
            // The tab list is hidden while there is a search text, and a hidden button can't take
            // the focus. Both updates are therefore flushed: this one brings the list back, and
            // the next moves chosenTab to the tab of the new page before focus is called.
            flushSync(() => setSearched(''))
            setQuery({ tab, section: titleKey }, { replace: true, flushSync: true })
            // The setting takes the focus on as soon as it is there.
            chosenTab.current?.focus()
          }}
        />
        <Tabs.List aria-label={t('settings.title')} className={styles.tabs} hidden={searched.trim() !== ''}>
          {listed.map((one, index) => (
            <Fragment key={one.titleKey}>
              {one.groupKey && one.groupKey !== listed[index - 1]?.groupKey && (
                <span role="presentation" className={styles.group}>
                  {t(one.groupKey)}
                </span>
              )}
              <Tabs.Trigger
                ref={one === page ? chosenTab : undefined}
                value={one.sections[0]}
                id={`settings-tab-${one.sections[0]}`}
                aria-controls={`settings-panel-${one.sections[0]}`}
                className={styles.tab}
              >
                <one.icon size={16} />
                <span>{t(one.titleKey)}</span>
              </Tabs.Trigger>
            </Fragment>
          ))}
        </Tabs.List>
        {listed.length < pages.length && !searched.trim() && (
          <button type="button" className={styles.back} onClick={() => setAllShown(true)}>
            {t('settings.showAll')}
          </button>
        )}
      </nav>
      <main key={chosen.id} ref={panel} className={styles.main}>
        <Tabs.Content
          value={page?.sections[0] ?? chosen.id}
          id={`settings-panel-${page?.sections[0]}`}
          aria-labelledby={`settings-tab-${page?.sections[0]}`}
          className={styles.column}
        >
          <h1 className={styles.title}>{t(page?.titleKey ?? chosen.titleKey)}</h1>
          {page && page.sections.length > 1 && (
            <SectionTabs sections={page.sections} chosen={chosen.id} onChoose={go} />
          )}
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

interface SectionTabsProps {
  readonly sections: readonly SettingsTab[]
  readonly chosen: SettingsTab
  readonly onChoose: (tab: SettingsTab) => void
}

/** The parts of a page that has several. */
function SectionTabs({ sections, chosen, onChoose }: SectionTabsProps) {
  const t = useText()
  // Filters the full table rather than walking through `sections`, so the buttons follow the order
  // of SETTINGS_SECTIONS, whatever order the page names them in.
  return (
    <fieldset className={styles.sections}>
      {SETTINGS_SECTIONS.filter(({ id }) => sections.includes(id)).map(({ id, titleKey }) => (
        <button key={id} type="button" aria-pressed={id === chosen} onClick={() => onChoose(id)}>
          {t(titleKey)}
        </button>
      ))}
    </fieldset>
  )
}
