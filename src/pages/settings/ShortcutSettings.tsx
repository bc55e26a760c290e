/*
 * Lists the app's shortcuts with controls to rebind, unbind and reset them, followed by groups of
 * keys that are only shown. The rows draw from the `appShortcuts` store and don't change it
 * directly: a change goes to the host, and `store` puts the overrides from the host's answer back
 * into `appShortcuts`, which redraws the rows. A recorded combo is judged by `refusalText` first,
 * so a refused one stays in the row as an error and is not sent.
 */
import {
  APP_SHORTCUT_DEFINITIONS,
  type AppShortcutId,
  findAppShortcutConflict,
  judgeAppShortcutBinding,
  type ShortcutCombo,
} from '@marnu/maker-shared/appShortcuts'
import { RotateCcw, X } from 'lucide-react'
import { useId, useState } from 'react'
import { comboKeys, comboLabel } from '../common/shortcutLabels'
import { appShortcuts } from '../common/shortcuts'
import { tellFailure } from '../common/tellFailure'
import { capsOf, KEY_PLACES } from '../common/viewKeys'
import { hostBridge } from '../host'
import { type Translate, useText } from '../texts'
import { Button } from '../ui/Button'
import { confirm } from '../ui/confirm'
import { IconButton } from '../ui/IconButton'
import { Kbd } from '../ui/Kbd'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { useStore } from '../ui/useStore'
import styles from './ShortcutSettings.module.css'
import { useShortcutRecorder } from './useShortcutRecorder'

export function ShortcutSettings() {
  const t = useText()
  const { overrides } = useStore(appShortcuts)
  // Without an id, `reset` is meant for all shortcuts, so this asks first; the button for it shows
  // only while at least one override exists.
  const resetAll = async () => {
    const confirmed = await confirm({
      title: t('settings.shortcuts.resetAllQuestion'),
      description: t('settings.shortcuts.resetAllText'),
      confirmText: t('settings.shortcuts.resetAll'),
    })
    if (confirmed) await store(hostBridge.appShortcuts.reset())
  }
  return (
    <>
      <SettingGroup
        hint={t('settings.shortcuts.text')}
        action={
          Object.keys(overrides).length > 0 && (
            <Button size="small" variant="quiet" onClick={resetAll}>
              {t('settings.shortcuts.resetAll')}
            </Button>
          )
        }
      >
        {APP_SHORTCUT_DEFINITIONS.map(({ id, title, rebindable }) => (
          <ShortcutRow key={id} id={id} name={t(title)} rebindable={rebindable} />
        ))}
      </SettingGroup>
      {KEY_PLACES.map(({ title, keys }) => (
        <SettingGroup key={title} title={t(title)}>
          {Object.entries(keys).map(([id, key]) => (
            <SettingRow key={id} label={t(key.title)}>
              {() => (
                <span className={styles.fixed}>
                  <Kbd keys={capsOf(key)} />
                </span>
              )}
            </SettingRow>
          ))}
        </SettingGroup>
      ))}
    </>
  )
}

interface ShortcutRowProps {
  readonly id: AppShortcutId
  readonly name: string
  readonly rebindable: boolean
}

function ShortcutRow({ id, name, rebindable }: ShortcutRowProps) {
  const t = useText()
  const { effective, overrides, platform } = useStore(appShortcuts)
  const [refusal, setRefusal] = useState<string>()
  const keysId = useId()
  // Runs with the combo that was recorded. `refusalText` gives undefined for an acceptable combo,
  // so the same `setRefusal` call either shows the new reason or clears the one left from an
  // earlier try.
  const recorder = useShortcutRecorder((combo) => {
    const refused = refusalText(t, id, combo)
    setRefusal(refused)
    if (!refused) void store(hostBridge.appShortcuts.set(id, combo))
  })
  // A missing entry and an empty list both end as no combos, which shows the unbound text and
  // hides the unbind button.
  const combos = effective[id] ?? []
  const keys = combos.length ? (
    combos.map((combo) => <Kbd key={combo.code} keys={comboKeys(combo, platform)} />)
  ) : (
    <span className={styles.unbound}>{t('settings.shortcuts.unbound')}</span>
  )
  // The host call has already started when its promise arrives here. The refusal is cleared
  // because it spoke of a recorded combo that resetting or unbinding makes irrelevant.
  const change = (answer: ReturnType<typeof hostBridge.appShortcuts.set>) => {
    setRefusal(undefined)
    void store(answer)
  }

  // This return has to stay below the hooks, since React needs them called in the same order on
  // each render. Such a row gets its keys as plain text, with no recorder attributes and no
  // actions.
  if (!rebindable) {
    return (
      <SettingRow label={name} hint={t('settings.shortcuts.fixed')}>
        {() => <span className={styles.fixed}>{keys}</span>}
      </SettingRow>
    )
  }
  // Reset is offered for an override that is anything but undefined, so a null one, the value sent
  // for unbinding, can be reset too. The button names its own id after the label in
  // `aria-labelledby`, so its accessible name is the shortcut's name followed by the current keys
  // or the recording text.
  return (
    <SettingRow
      label={name}
      error={refusal}
      actions={
        <>
          {overrides[id] !== undefined && (
            <IconButton
              label={t('settings.shortcuts.reset', { name })}
              icon={<RotateCcw size={14} />}
              onClick={() => change(hostBridge.appShortcuts.reset(id))}
            />
          )}
          {combos.length > 0 && (
            <IconButton
              label={t('settings.shortcuts.unbind', { name })}
              icon={<X size={14} />}
              onClick={() => change(hostBridge.appShortcuts.set(id, null))}
            />
          )}
        </>
      }
    >
      {(label) => (
        <button
          type="button"
          id={keysId}
          aria-labelledby={`${label} ${keysId}`}
          aria-description={t('settings.shortcuts.change')}
          aria-pressed={recorder.isRecording}
          className={styles.keys}
          {...recorder.attributes}
        >
          {recorder.isRecording ? t('settings.shortcuts.recording') : keys}
        </button>
      )}
    </SettingRow>
  )
}

/**
 * Takes the promise of a running host call and awaits it inside `tellFailure`, so a rejection
 * surfaces there and `accept` is skipped, leaving the shown overrides as they were.
 */
async function store(answer: ReturnType<typeof hostBridge.appShortcuts.set>): Promise<void> {
  await tellFailure(async () => {
    appShortcuts.accept((await answer).overrides)
  })
}

/** Why the keys can't be taken, in words, or undefined when they can. */
function refusalText(t: Translate, id: AppShortcutId, combo: ShortcutCombo): string | undefined {
  // Reads the store at the moment of judging rather than taking values from a render, so a combo
  // is held against the overrides known when the recording ends.
  const { overrides, platform } = appShortcuts.getSnapshot()
  const verdict = judgeAppShortcutBinding(id, combo, overrides, platform)
  if (!('rejection' in verdict)) return undefined
  const keys = comboLabel(combo, platform)
  if (verdict.rejection === 'conflict') {
    // The verdict only says that there is a conflict, so the holder is looked up separately. If
    // that id has no definition with a title, the message falls back to saying the keys are in
    // use, without a name.
    const other = findAppShortcutConflict(id, combo, overrides, platform)
    const name = APP_SHORTCUT_DEFINITIONS.find(({ id }) => id === other)?.title
    return name ? t('settings.shortcuts.conflict', { keys, name: t(name) }) : t('settings.shortcuts.inUse', { keys })
  }
  if (verdict.rejection === 'system-reserved') return t('settings.shortcuts.systemReserved', { keys })
  // Whatever rejection is neither a conflict nor system-reserved ends here, so a new kind would
  // get this general text until it has its own branch.
  return t('settings.shortcuts.notBindable')
}
