/*
 * Shows the tabs of a session and the view of the active one, and handles opening, choosing,
 * closing and moving them. The tabs live in the sidebarTabs store, and this component renders what
 * that store holds for the session. Closing goes through a single path for the button, the
 * shortcut and closing the others: it looks for unsaved work, waits for the user's answer if there
 * is some, and only then removes the tab. Until the store has an entry for the session, the
 * sidebar stays empty.
 */
import type { SidebarTab } from '@marnu/maker-shared/sidebarTabs'
import { AppWindow, Maximize2, Minimize2, PanelRight, Plus } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { lazy, Suspense, useEffect, useRef, useState } from 'react'
import { useAppShortcut } from '../../common/shortcuts'
import { showFailure } from '../../common/tellFailure'
import { ViewBoundary } from '../../common/ViewBoundary'
import { hostBridge } from '../../host'
import { panelsOf, RIGHT_PANELS, type UnsavedWork } from '../../rightPanels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { CloseQuestion } from './CloseQuestion'
import styles from './RightSidebar.module.css'
import { lastKind, sidebarTabs } from './sidebarTabs'
import { TabStrip } from './TabStrip'
import { useGhostPanels } from './useGhostPanels'

/**
 * Made once for the module. A lazy component created during a render would be a new type each
 * time, and its view would be mounted anew and lose its state.
 */
const views = new Map(RIGHT_PANELS.map(({ id, load }) => [id, lazy(load)]))

interface RightSidebarProps {
  readonly sessionId: string
  /** The sidebar of the main window can have a window of its own. */
  readonly home: 'main-window' | 'own-window' | 'session-window'
  readonly isWide?: boolean
  /** Where it stands beside a conversation, it can take its room. */
  readonly onWiden?: (isWide: boolean) => void
}

interface Question {
  readonly work: UnsavedWork
  /**
   * Resolves the promise that close is waiting for.
   */
  readonly answer: (mayClose: boolean) => void
}

/** What stands beside a session: its tabs, and what the one in front shows. */
export function RightSidebar({ sessionId, home, isWide = false, onWiden }: RightSidebarProps) {
  const t = useText()
  const session = useStore(sidebarTabs, (sessions) => sessions.get(sessionId))
  const kind = useStore(lastKind)
  const ghostPanels = useGhostPanels(sessionId)
  const place = useRef<HTMLDivElement>(null)
  const [question, setQuestion] = useState<Question | null>(null)
  // Asks for the entry of the session after the first render; the bar and the panel appear when it
  // is there.
  useEffect(() => void sidebarTabs.ensureSessionTabs(sessionId), [sessionId])
  const panels = panelsOf(sessionId)
  // A tab whose kind this session doesn't offer is only hidden here, it stays in the store.
  const tabs = (session?.tabs ?? []).filter(({ kind }) => panels.some(({ id }) => id === kind))
  // The stored active tab may be missing or hidden. Then a tab of the kind chosen last comes
  // forward, or else the first one; without tabs it is undefined and the empty state shows.
  const active = tabs.find(({ id }) => id === session?.activeTabId) ?? tabs.find((tab) => tab.kind === kind) ?? tabs[0]
  const View = active && views.get(active.kind)

  const choose = (id: string) => {
    const chosen = tabs.find((tab) => tab.id === id)
    // Remembered apart from any session, so that another one without a usable active tab can open
    // on the same kind.
    if (chosen) lastKind.set(chosen.kind)
    sidebarTabs.setActiveTab(sessionId, id)
  }
  /** False when the user would rather keep it. */
  const close = async (tab: SidebarTab): Promise<boolean> => {
    const panel = RIGHT_PANELS.find(({ id }) => id === tab.kind)
    // A panel without files has no unsaved work to ask about. A failed read counts as none too, so
    // such a tab closes without a question.
    const work = await panel?.files?.unsavedIn(sessionId, tab.state).catch(() => null) // a file that can't be read
    // Stays pending while the question is open, and the tab isn't touched until it is answered.
    const mayClose = !work || (await new Promise<boolean>((answer) => setQuestion({ work, answer })))
    setQuestion(null)
    if (!mayClose) return false
    // Has to be asked before the tab goes, since its elements take the focus with them. The body
    // counts as well: the focus falls back to it when the element that had it is removed.
    const hadFocus = place.current?.contains(document.activeElement) || document.activeElement === document.body
    sidebarTabs.closeTab(sessionId, tab.id)
    if (hadFocus) {
      // Waits for a frame so that the tab now in front is drawn. The strip comes before the button
      // for a new tab, so that button gets the focus only when no tab is selected.
      requestAnimationFrame(() =>
        place.current?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"], [data-new-tab]')?.focus(),
      )
    }
    return true
  }
  const closeOthers = async (kept: SidebarTab) => {
    // One after the other, as there is room for one question only. The first refusal ends it: with
    // A kept out of A, B, C and D, a no at C leaves C and D open, while B is already closed.
    for (const tab of tabs) if (tab !== kept && !(await close(tab))) return
  }
  useAppShortcut('close-right-tab', () => {
    // Reports false while the focus is elsewhere, so that the shortcut closes a tab only from
    // within the sidebar.
    if (!active || !place.current?.contains(document.activeElement)) return false
    void close(active)
    return true
  })
  const changeHome = (detached: boolean) => void hostBridge.rightSidebarWindow.setDetached(detached).catch(showFailure)
  // Panels with files, or marked as several, can be opened again and again; the others are offered
  // only while they have no tab. The entries for 'ghost' come from useGhostPanels instead. The
  // empty state shows the same list as buttons.
  const newTabs = [
    ...panels
      .filter(({ id, files, several }) => id !== 'ghost' && (files || several || !tabs.some((tab) => tab.kind === id)))
      .map(({ id, title, icon: Icon }) => ({
        label: t(title),
        icon: <Icon size={14} />,
        onSelect: () => void sidebarTabs.createTab(sessionId, id),
      })),
    ...(panels.some(({ id }) => id === 'ghost') ? ghostPanels : []),
  ]

  return (
    <div ref={place} data-right-sidebar className={styles.sidebar}>
      {session && (
        <Tabs.Root value={active?.id ?? ''} onValueChange={choose} className={styles.root}>
          <div className={styles.bar}>
            <TabStrip
              tabs={tabs}
              activeId={active?.id}
              onClose={(tab) => void close(tab)}
              onCloseOthers={(tab) => void closeOthers(tab)}
              onReorder={(orderedIds) => sidebarTabs.reorderTabs(sessionId, orderedIds)}
            />
            <Menu align="end" entries={newTabs}>
              <IconButton data-new-tab label={t('rightSidebar.tabs.new')} icon={<Plus size={15} />} />
            </Menu>
            {onWiden && (
              <IconButton
                label={t(`rightSidebar.tabs.controls.${isWide ? 'restoreAria' : 'maximizeAria'}`)}
                icon={isWide ? <Minimize2 size={14} /> : <Maximize2 size={14} />}
                onClick={() => onWiden(!isWide)}
              />
            )}
            {home === 'main-window' && (
              <IconButton
                label={t('rightSidebar.tabs.detach')}
                icon={<AppWindow size={15} />}
                onClick={() => changeHome(true)}
              />
            )}
            {home === 'own-window' && (
              <IconButton
                label={t('rightSidebar.tabs.attach')}
                icon={<PanelRight size={15} />}
                onClick={() => changeHome(false)}
              />
            )}
          </div>
          {active && View ? (
            <Tabs.Content key={`${active.id} ${sessionId}`} value={active.id} className={styles.panel}>
              <ViewBoundary compact>
                <Suspense>
                  <View sessionId={sessionId} tab={active} />
                </Suspense>
              </ViewBoundary>
            </Tabs.Content>
          ) : (
            <EmptyState
              compact
              title={t('rightSidebar.tabs.none')}
              actions={newTabs.map(({ label, icon, onSelect }) => (
                <Button key={label} size="small" icon={icon} onClick={onSelect}>
                  {label}
                </Button>
              ))}
            />
          )}
        </Tabs.Root>
      )}
      {question && <CloseQuestion work={question.work} onAnswer={question.answer} />}
    </div>
  )
}
