/*
 * Lists the plug-ins that the host reports as restorable, each with a button to bring it back. A
 * restore runs in two steps: the host is called, and then the component waits until the plug-in
 * turns up in the plugins prop. Only then is onRestored told, so that the caller can find its row.
 */
import { ghostKeyOf } from '@marnu/maker-shared/ghosts/identity'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import type { RestorableGhost } from '@marnu/maker-shared/ghosts/views'
import { useEffect, useState } from 'react'
import { describePluginFailure } from '../../common/plugins/describePluginFailure'
import { PluginIcon } from '../../common/plugins/PluginIcon'
import { useHostAnswer } from '../../common/useHostAnswer'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import styles from './plugins.module.css'

interface RemovedPluginsProps {
  readonly plugins: readonly InstalledGhostView[]
  readonly onRestored: (key: string) => void
}

/** What came with the app, and was removed. */
export function RemovedPlugins({ plugins, onRestored }: RemovedPluginsProps) {
  const t = useText()
  const { answer: removed = [] } = useHostAnswer(hostBridge.ghosts.listRestorable, hostBridge.ghosts.onChanged)
  // The id of the plug-in being restored. It keeps the button busy until the plug-in is back or
  // the call has failed.
  const [restored, setRestored] = useState<string>()
  // The prop holds full keys while restored is a bare id, so the id goes through keyOf before the
  // two are compared.
  const isBack = plugins.some(({ key }) => key === keyOf(restored))
  useEffect(() => {
    if (!isBack || restored === undefined) return
    // Cleared along with the report, so that a later run of the effect, for instance with a new
    // onRestored, doesn't report the same plug-in again.
    setRestored(undefined)
    onRestored(keyOf(restored))
  }, [isBack, restored, onRestored])
  const restore = async ({ id, name }: RestorableGhost) => {
    // Set before the call, since the changed list may come in before the call has answered.
    setRestored(id)
    try {
      await hostBridge.ghosts.restoreBuiltin(id)
      notices.success(t('settings.ghosts.toast.restored', { name: visibleText(name) }))
    } catch (failure) {
      notices.error(describePluginFailure(failure))
      setRestored(undefined)
    }
  }
  // Stands after the hooks, so the effect still reports the last plug-in restored when the list
  // has become empty.
  if (!removed.length) return null
  return (
    <SettingGroup title={t('settings.ghosts.removed.title')} hint={t('settings.ghosts.removed.hint')}>
      {removed.map((plugin) => (
        <SettingRow
          key={plugin.id}
          label={
            <span className={styles.named}>
              <PluginIcon manifest={plugin.manifest} iconDataUrl={plugin.iconDataUrl} size={20} />
              {visibleText(plugin.name)}
            </span>
          }
          hint={visibleText(plugin.description ?? '')}
        >
          {(label) => (
            <Button aria-describedby={label} busy={restored === plugin.id} onClick={() => void restore(plugin)}>
              {t('settings.ghosts.removed.restore')}
            </Button>
          )}
        </SettingRow>
      ))}
    </SettingGroup>
  )
}

/**
 * Restorable plug-ins are looked up without a namespace. The default lets the function be called
 * while nothing is being restored; the effect tests for undefined itself.
 */
const keyOf = (ghostId = '') => ghostKeyOf({ namespace: null, ghostId })
