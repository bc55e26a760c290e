/*
 * Makes up the general settings: appearance, small model, semantic search, notifications, what
 * closing the window does, and the system's own. Text size and the ways to open files and links
 * live in stores, which their controls follow with useStore and write to directly. Notifications
 * and the close behaviour are kept by the host instead. Those two are read on mount, change on
 * screen before the host has answered, and go back with a notice if it fails.
 */
import { useEffect, useState } from 'react'
import { swallowsActivationClick } from '../common/activationClick'
import { type CloseBehavior, closeBehaviorControl } from '../common/closeBehavior'
import { FILE_OPENINGS, fileOpening } from '../common/fileOpening'
import { LINK_OPENINGS, linkOpening } from '../common/linkOpening'
import { LanguageSelect, ThemeControl } from '../common/preferenceControls'
import { showFailure } from '../common/tellFailure'
import { appearancePreference, BASE_UI_SIZE } from '../common/theme/appearance'
import { hostBridge } from '../host'
import { describeFailure, useText } from '../texts'
import { notices } from '../ui/notices'
import { Select } from '../ui/Select'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { Switch } from '../ui/Switch'
import { useStore } from '../ui/useStore'
import { SmallModelSettings } from './SmallModelSettings'
import { SemanticSearchSettings } from './storage/SemanticSearchSettings'
import { SystemSettings } from './system/SystemSettings'
import { OwnThemeRows } from './themes/OwnThemeRows'

export function GeneralSettings() {
  const t = useText()
  return (
    <>
      <SettingGroup title={t('settings.general.appearance')}>
        <SettingRow label={t('settings.general.language')}>
          {(label) => <LanguageSelect labelledBy={label} />}
        </SettingRow>
        <SettingRow label={t('settings.general.theme')}>{(label) => <ThemeControl labelledBy={label} />}</SettingRow>
        <OwnThemeRows />
        <SettingRow label={t('settings.general.textSize')}>
          {(label) => <TextSizeSelect labelledBy={label} />}
        </SettingRow>
        <SettingRow label={t('settings.general.files')} hint={t('settings.general.filesHint')}>
          {(label) => <FileOpeningSelect labelledBy={label} />}
        </SettingRow>
        <SettingRow label={t('settings.general.links')}>
          {(label) => <LinkOpeningSelect labelledBy={label} />}
        </SettingRow>
      </SettingGroup>
      <SmallModelSettings />
      <SemanticSearchSettings />
      <NotificationGroup />
      <CloseBehaviorGroup />
      <SystemSettings />
    </>
  )
}

/**
 * The sizes have to rise from first to last, because TextSizeSelect takes the first one that is
 * large enough.
 */
const textSizes = { small: 12, standard: BASE_UI_SIZE, large: 15, largest: 17 } as const
type TextSize = keyof typeof textSizes

function TextSizeSelect({ labelledBy }: { readonly labelledBy: string }) {
  const t = useText()
  const appearance = useStore(appearancePreference)
  // Object.keys keeps the order of definition, so the names run from the smallest size to the
  // largest.
  const names = Object.keys(textSizes) as TextSize[]
  // A stored size needn't be one of the four. The first that is no smaller stands for it, so 11
  // shows as small and 16 as largest, and a size above 17 falls back to largest too. This only
  // affects what is shown; the stored size stays until the user picks another.
  return (
    <Select
      aria-labelledby={labelledBy}
      value={names.find((name) => textSizes[name] >= appearance.uiSize) ?? 'largest'}
      onValueChange={(name) => {
        // Picking large, for example, stores 15 for the interface and 14 for code. The spread
        // keeps the rest of the appearance.
        const uiSize = textSizes[name]
        // Monospaced letters look larger than others of their size.
        appearancePreference.set({ ...appearance, uiSize, codeSize: uiSize - 1 })
      }}
      options={names.map((value) => ({ value, label: t(`settings.general.textSizes.${value}`) }))}
    />
  )
}

function FileOpeningSelect({ labelledBy }: { readonly labelledBy: string }) {
  const t = useText()
  // Though useStore is called within the JSX, it runs on each render, as a hook must.
  return (
    <Select
      aria-labelledby={labelledBy}
      value={useStore(fileOpening)}
      onValueChange={fileOpening.set}
      options={FILE_OPENINGS.map((value) => ({ value, label: t(`settings.general.filesOpenIn.${value}`) }))}
    />
  )
}

function LinkOpeningSelect({ labelledBy }: { readonly labelledBy: string }) {
  const t = useText()
  return (
    <Select
      aria-labelledby={labelledBy}
      value={useStore(linkOpening)}
      onValueChange={linkOpening.set}
      options={LINK_OPENINGS.map((value) => ({ value, label: t(`settings.general.linksOpenIn.${value}`) }))}
    />
  )
}

function NotificationGroup() {
  const t = useText()
  // Undefined is not the same as off: until the host has answered, the group stays away rather
  // than show a switch in the wrong position.
  const [enabled, setEnabled] = useState<boolean>()
  useEffect(() => {
    hostBridge.turnNotifications.getEnabled().then(setEnabled, () => {}) // without an answer there is nothing to switch
  }, [])
  // The shell shows none on Windows.
  if (enabled === undefined || hostBridge.platform === 'win32') return null

  const change = async (wanted: boolean) => {
    // Moves the switch at once. In this closure, enabled still holds the value from before the
    // change, and that is what the catch puts back.
    setEnabled(wanted)
    try {
      await hostBridge.turnNotifications.setEnabled(wanted)
    } catch (failure) {
      setEnabled(enabled)
      notices.error(describeFailure(failure))
    }
  }
  return (
    <SettingGroup title={t('settings.general.notifications')}>
      <SettingRow label={t('settings.general.notifyMe')} hint={t('settings.general.notifyMeHint')}>
        {(label) => <Switch aria-labelledby={label} checked={enabled} onCheckedChange={change} />}
      </SettingRow>
    </SettingGroup>
  )
}

/**
 * Created once, when the module loads. It can be absent, in which case CloseBehaviorGroup renders
 * nothing, and being a constant it can't come or go between renders.
 */
const closeBehavior = closeBehaviorControl()

function CloseBehaviorGroup() {
  const t = useText()
  const [chosen, setChosen] = useState<CloseBehavior | 'ask'>()
  useEffect(() => {
    // The host has null where no behaviour is fixed, while the select needs a value for each
    // option. So null becomes 'ask' here, and choose turns 'ask' back into null. Until the answer
    // is in, chosen is undefined and the select shows none of its options as chosen.
    closeBehavior?.get().then((behavior) => setChosen(behavior ?? 'ask'), showFailure)
  }, [])
  if (!closeBehavior) return null

  const choose = async (behavior: CloseBehavior | 'ask') => {
    setChosen(behavior)
    try {
      await closeBehavior.set(behavior === 'ask' ? null : behavior)
    } catch (failure) {
      // The choice from before, as this render saw it. It is undefined if the user chose before
      // the first answer came.
      setChosen(chosen)
      notices.error(describeFailure(failure))
    }
  }
  // The middle option is whatever the control names as its way to stay, so the list needs no
  // platform check of its own. The row for the activation click does have one and appears on
  // Windows only.
  return (
    <SettingGroup title={t('settings.general.window')}>
      <SettingRow label={t('settings.general.onClose')} hint={t('settings.general.onCloseHint')}>
        {(label) => (
          <Select
            aria-labelledby={label}
            value={chosen}
            onValueChange={choose}
            options={(['ask', closeBehavior.stay, 'quit'] as const).map((value) => ({
              value,
              label: t(
                value === 'ask' ? 'settings.general.askOnClose' : `settings.windowBehavior.closeBehavior.${value}`,
              ),
            }))}
          />
        )}
      </SettingRow>
      {hostBridge.platform === 'win32' && <ActivationClickRow />}
    </SettingGroup>
  )
}

function ActivationClickRow() {
  const t = useText()
  const isSwallowed = useStore(swallowsActivationClick)
  const change = (enabled: boolean) => {
    // The switch follows this store, so it turns without waiting for the host. Unlike the groups
    // above, it isn't put back when the call fails.
    swallowsActivationClick.set(enabled)
    hostBridge.windowBehavior.setSwallowActivationClick(enabled).catch(() => {}) // the page has it all the same
  }
  return (
    <SettingRow label={t('settings.general.activationClick')} hint={t('settings.general.activationClickHint')}>
      {(label) => <Switch aria-labelledby={label} checked={isSwallowed} onCheckedChange={change} />}
    </SettingRow>
  )
}
