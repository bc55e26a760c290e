/*
 * Shows the plug-in settings and the skill settings as two views of one screen, with a segmented
 * control to change between them. The plug-ins are mounted from the start, the skills when they
 * are first picked. After that both stay mounted, and Activity hides the one that isn't chosen.
 */
import { Activity, lazy, Suspense, useState } from 'react'
import { useText } from '../../texts'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { PluginSettings } from './PluginSettings'
import styles from './plugins.module.css'

/**
 * React's lazy wants a module with a default export, so the named one is wrapped.
 */
const SkillSettings = lazy(async () => ({ default: (await import('../skills')).SkillSettings }))

/** What the settings show under the same name, in the place of the conversations. */
export function PluginsScreen() {
  const t = useText()
  const [view, setView] = useState<'plugins' | 'skills'>('plugins')
  const [hasSkills, setHasSkills] = useState(false)
  // PluginSettings looks for its scroller with closest('main'), so it must stay inside this
  // element for its scroll position to be kept and restored.
  return (
    <main className={styles.screen} aria-labelledby="plugins-title">
      <div className={styles.column}>
        <header className={styles.header}>
          <h1 id="plugins-title">{t('settings.ghosts.title')}</h1>
          <SegmentedControl
            aria-label={t('settings.ghosts.title')}
            value={view}
            onValueChange={(next) => {
              setView(next)
              // Never set back to false: that would unmount the skills and lose the state they
              // were left in.
              if (next === 'skills') setHasSkills(true)
            }}
            options={[
              { value: 'plugins', label: t('plugins.title') },
              { value: 'skills', label: t('skills.title') },
            ]}
          />
        </header>
        {/* On the way back, each is as the user has left it. */}
        <Activity mode={view === 'plugins' ? 'visible' : 'hidden'}>
          <PluginSettings />
        </Activity>
        {hasSkills && (
          <Activity mode={view === 'skills' ? 'visible' : 'hidden'}>
            <Suspense>
              <SkillSettings />
            </Suspense>
          </Activity>
        )}
      </div>
    </main>
  )
}
