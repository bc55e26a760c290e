/*
 * Draws a tab for each registered panel and the view of the chosen one. The choice lives in
 * frameState, so it holds across sessions, while the view is keyed by panel and session and starts
 * afresh when either changes.
 */
import { Tabs } from 'radix-ui'
import { lazy, Suspense } from 'react'
import { ViewBoundary } from '../common/ViewBoundary'
import { RIGHT_PANELS } from '../rightPanels'
import { useText } from '../texts'
import { useStore } from '../ui/useStore'
import { frameState } from './frameState'
import styles from './RightSidebar.module.css'

/**
 * Made once for the module: a lazy component created while rendering would be a new type each time
 * and lose its state.
 */
const panels = RIGHT_PANELS.map((panel) => ({ ...panel, View: lazy(panel.load) }))

/** The tabs that belong to the open session. */
export function RightSidebar({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const chosenId = useStore(frameState, ({ rightPanel }) => rightPanel)
  // An unknown id falls back to the first panel; only an empty list leaves nothing to draw.
  const chosen = panels.find(({ id }) => id === chosenId) ?? panels[0]
  if (!chosen) return null
  return (
    <div className={styles.sidebar}>
      <Tabs.Root value={chosen.id} onValueChange={frameState.chooseRightPanel} className={styles.root}>
        <Tabs.List aria-label={t('rightSidebar.label')} className={styles.tabs}>
          {panels.map(({ id, title, icon: Icon }) => (
            <Tabs.Trigger key={id} value={id} className={styles.tab}>
              <Icon size={14} />
              {t(title)}
            </Tabs.Trigger>
          ))}
        </Tabs.List>
        <Tabs.Content key={`${chosen.id} ${sessionId}`} value={chosen.id} className={styles.panel}>
          <ViewBoundary compact>
            <Suspense>
              <chosen.View sessionId={sessionId} />
            </Suspense>
          </ViewBoundary>
        </Tabs.Content>
      </Tabs.Root>
    </div>
  )
}
