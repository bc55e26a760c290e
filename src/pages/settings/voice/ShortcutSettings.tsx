/*
 * Shows the shortcut that starts voice input from other programs, and lets the user record a new
 * one or remove it. A recorded combination is checked here first: a refused one only leaves an
 * error text, and an accepted one goes to the caller, who passes the shortcut back in. While keys
 * are recorded the host's own shortcut is paused. The host also tells how far the shortcut
 * reaches, which picks the hint and can show the keys as taken.
 */
import {
  APP_SHORTCUT_DEFINITIONS,
  findAppShortcutConflict,
  isBindableCombo,
  type ShortcutCombo,
} from '@marnu/maker-shared/appShortcuts'
import type { ShortcutReach } from '@marnu/maker-shared/voice/elsewhere'
import type { VoiceInputShortcut } from '@marnu/maker-shared/voice/preferences'
import { comboOf, isReservedGlobalShortcut, voiceShortcutOf } from '@marnu/maker-shared/voice/shortcut'
import { X } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { comboKeys, comboLabel } from '../../common/shortcutLabels'
import { appShortcuts } from '../../common/shortcuts'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Kbd } from '../../ui/Kbd'
import { SettingRow } from '../../ui/SettingRow'
import styles from '../ShortcutSettings.module.css'
import { useShortcutRecorder } from '../useShortcutRecorder'

interface ShortcutSettingsProps {
  readonly shortcut: VoiceInputShortcut | null
  readonly onChange: (shortcut: VoiceInputShortcut | null) => void
}

/** The keys by which somebody speaks into whatever program is in front, as far as the desktop allows that. */
export function ShortcutSettings({ shortcut, onChange }: ShortcutSettingsProps) {
  const t = useText()
  const reach = useReach()
  // The button is labelled by the row's label and by itself, so a screen reader says both what it
  // is for and the keys in it.
  const keysId = useId()
  const [refusal, setRefusal] = useState<string>()
  const { platform } = hostBridge
  const recorder = useShortcutRecorder((combo) => {
    const refused = refusalText(t, combo)
    // Undefined for a good combination, which clears the error of an earlier attempt.
    setRefusal(refused)
    if (!refused) onChange(voiceShortcutOf(combo))
  })
  const { isRecording } = recorder
  useEffect(() => {
    if (!isRecording) return
    // Without the pause, pressing the present shortcut again could start voice input instead of
    // being recorded. The cleanup lifts it when the recording ends and also when the row
    // disappears in the middle of one.
    const pause = (isPaused: boolean) => void tellFailure(() => hostBridge.voiceInput.shortcut.pause(isPaused))
    pause(true)
    return () => pause(false)
  }, [isRecording])
  const combo = shortcut && comboOf(shortcut)
  // Needs a shortcut to name. A refusal of newly pressed keys is shown before it.
  const taken = combo && reach === 'taken' && t('voice.elsewhere.settings.taken', { keys: comboLabel(combo, platform) })
  return (
    <SettingRow
      label={t('voice.elsewhere.settings.shortcut')}
      hint={t(`voice.elsewhere.settings.${reach === 'own' ? 'own' : 'everywhere'}`)}
      error={refusal || taken || undefined}
      actions={
        shortcut && (
          <IconButton
            label={t('voice.elsewhere.settings.remove')}
            icon={<X size={14} />}
            onClick={() => onChange(null)}
          />
        )
      }
    >
      {(label) => (
        <button
          type="button"
          id={keysId}
          aria-labelledby={`${label} ${keysId}`}
          aria-description={t('voice.elsewhere.settings.change')}
          aria-pressed={isRecording}
          className={styles.keys}
          {...recorder.attributes}
        >
          {isRecording ? (
            t('settings.shortcuts.recording')
          ) : combo ? (
            <Kbd keys={comboKeys(combo, platform)} />
          ) : (
            <span className={styles.unbound}>{t('voice.elsewhere.settings.off')}</span>
          )}
        </button>
      )}
    </SettingRow>
  )
}

/**
 * Undefined until the host has answered. The row then shows the same hint as for any reach but
 * 'own'.
 */
function useReach(): ShortcutReach | undefined {
  const [reach, setReach] = useState<ShortcutReach>()
  useEffect(() => {
    const { shortcut } = hostBridge.voiceInput
    void tellFailure(async () => setReach(await shortcut.reach()))
    // Later changes land in the same state, so the row follows without asking again.
    return shortcut.onReachChanged(setReach)
  }, [])
  return reach
}

/** Why the keys can't be taken, in words, or undefined when they can. */
function refusalText(t: Translate, combo: ShortcutCombo): string | undefined {
  // Read at the moment of the key press, so shortcuts the user has changed meanwhile count.
  const { overrides, platform } = appShortcuts.getSnapshot()
  const keys = comboLabel(combo, platform)
  // The first reason that applies is the one shown: keys that can't be bound at all, then those
  // reserved on this platform, then those another action of the app uses.
  if (!isBindableCombo(combo)) return t('settings.shortcuts.notBindable')
  if (isReservedGlobalShortcut(combo, platform)) return t('voice.elsewhere.settings.reserved', { keys })
  const rival = findAppShortcutConflict(null, combo, overrides, platform)
  // Without a rival nothing is found, the title is undefined, and so is the result: the keys are
  // free.
  const title = APP_SHORTCUT_DEFINITIONS.find(({ id }) => id === rival)?.title
  return title && t('voice.elsewhere.settings.inUse', { keys, name: t(title) })
}
