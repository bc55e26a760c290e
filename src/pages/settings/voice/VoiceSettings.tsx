/*
 * Lays out the page for voice input: the services first, and the rest only once a service is set.
 * The settings are read from the host, and a change made in a row goes back as a small patch whose
 * promise is handed to accept. The rows for language, microphone and the shared dictionary live
 * here and hold no copy of the setting they change. The microphone row also follows the devices
 * and the permission of the browser, which it reads afresh when devices come or go.
 */
import type { VoicePreferences } from '@marnu/maker-shared/voice/preferences'
import { useEffect, useState } from 'react'
import { hostBridge, linkedDevices } from '../../host'
import { currentLocale, useText } from '../../texts'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'
import { useSettingsGroup } from '../useSettingsGroup'
import { AdvancedVoiceSettings } from './AdvancedVoiceSettings'
import { DictionarySettings } from './dictionary'
import { RefinementSettings } from './RefinementSettings'
import { ServiceRows } from './ServiceRows'
import { ShortcutSettings } from './ShortcutSettings'

const { voiceInput } = hostBridge

/** Who turns speech into text, and what it should know of the speaker. */
export function VoiceSettings() {
  const t = useText()
  const { settings, accept } = useSettingsGroup({ get: voiceInput.getSettings })
  // Nothing is drawn until the settings are there, so everything below may count on them.
  if (!settings) return null
  // Takes only the fields that change, so a row need not know the other preferences.
  const change = (patch: Partial<VoicePreferences>) => void accept(voiceInput.changePreferences(patch))
  return (
    <>
      <SettingGroup hint={t('voice.settings.hint')}>
        <ServiceRows settings={settings} accept={accept} />
        {settings.service && (
          <>
            <LanguageRow language={settings.language} onChange={(language) => change({ language })} />
            <MicrophoneRow
              deviceId={settings.microphoneDeviceId}
              onChange={(microphoneDeviceId) => change({ microphoneDeviceId })}
            />
            <ShortcutSettings shortcut={settings.shortcut} onChange={(shortcut) => change({ shortcut })} />
          </>
        )}
      </SettingGroup>
      {settings.service && (
        <>
          <RefinementSettings preferences={settings} accept={accept} />
          <DictionarySettings />
          <SharedDictionary
            isShared={settings.dictionarySyncEnabled}
            onChange={(dictionarySyncEnabled) => change({ dictionarySyncEnabled })}
          />
          <SettingGroup>
            <AdvancedVoiceSettings settings={settings} change={change} />
          </SettingGroup>
        </>
      )}
    </>
  )
}

interface SharedDictionaryProps {
  readonly isShared: boolean
  readonly onChange: (isShared: boolean) => void
}

/** Whoever has one computer has nothing to choose. */
function SharedDictionary({ isShared, onChange }: SharedDictionaryProps) {
  const t = useText()
  // Linked phones or other devices would not count: only the list of computers is looked at.
  const hasOthers = useStore(linkedDevices, ({ computers }) => computers.length > 0)
  if (!hasOthers) return null
  return (
    <SettingGroup>
      <SettingRow label={t('voice.dictionary.shared')} hint={t('voice.dictionary.sharedHint')}>
        {(label) => <Switch aria-labelledby={label} checked={isShared} onCheckedChange={onChange} />}
      </SettingRow>
    </SettingGroup>
  )
}

/** Those that all the services know. */
const LANGUAGES = 'ar cs da de el en es fi fr he hi hu id it ja ko nl no pl pt ro ru sv th tr uk vi yue zh'.split(' ')

interface LanguageRowProps {
  readonly language: string
  readonly onChange: (language: string) => void
}

/**
 * The languages are named and sorted in the language of the app. "Any language" is put in front
 * after sorting, so it stays first whatever it is called.
 */
function LanguageRow({ language, onChange }: LanguageRowProps) {
  const t = useText()
  const locale = currentLocale()
  const names = new Intl.DisplayNames([locale], { type: 'language' })
  // If the browser has no name for a code, the code itself is shown.
  const options = LANGUAGES.map((value) => ({ value, label: names.of(value) ?? value }))
  // Sorted by name, not by code: in English "de" reads German and comes after French, "fr".
  options.sort((a, b) => a.label.localeCompare(b.label, locale))
  return (
    <SettingRow label={t('voice.settings.language')} hint={t('voice.settings.languageHint')}>
      {(label) => (
        <Select
          aria-labelledby={label}
          value={language}
          onValueChange={onChange}
          options={[{ value: 'auto', label: t('voice.settings.anyLanguage') }, ...options]}
        />
      )}
    </SettingRow>
  )
}

/** Stands for the system's own choice, which has no id. */
const SYSTEM = ' '

interface MicrophoneRowProps {
  /**
   * Null means that the system chooses. The list cannot hold null, so SYSTEM takes its place there
   * and is turned back into null on the way out.
   */
  readonly deviceId: string | null
  readonly onChange: (deviceId: string | null) => void
}

/** Whoever has one microphone has nothing to choose. */
function MicrophoneRow({ deviceId, onChange }: MicrophoneRowProps) {
  // A saved microphone that is not plugged in is shown as the system's choice. The setting itself
  // is left alone, so the device is selected again when it returns.
  const t = useText()
  const { microphones, problem } = useMicrophones()
  // A problem takes the place of the list, even if a microphone had been chosen before.
  if (problem) {
    return (
      <SettingRow label={t('voice.settings.microphone')} error={t(problem)}>
        {() => null}
      </SettingRow>
    )
  }
  // The row goes only if nothing has been chosen. With a saved device it stays even for a single
  // microphone, or there would be no way back to the system's choice.
  if (microphones.length < 2 && deviceId === null) return null
  return (
    <SettingRow label={t('voice.settings.microphone')}>
      {(label) => (
        <Select
          aria-labelledby={label}
          value={microphones.some((one) => one.deviceId === deviceId) ? (deviceId ?? SYSTEM) : SYSTEM}
          onValueChange={(value) => onChange(value === SYSTEM ? null : value)}
          options={[
            { value: SYSTEM, label: t('voice.settings.systemMicrophone') },
            ...microphones.map((one) => ({ value: one.deviceId, label: one.label || one.deviceId.slice(0, 8) })),
          ]}
        />
      )}
    </SettingRow>
  )
}

/**
 * What the last reading found. A missing problem also covers the time before the first reading and
 * a permission not yet asked for.
 */
interface Microphones {
  readonly microphones: readonly MediaDeviceInfo[]
  /** Why nobody can speak. */
  readonly problem?: 'voice.microphoneForbidden' | 'voice.settings.noMicrophone'
}

/**
 * Reads once on mounting and again whenever the browser reports a change of devices.
 */
function useMicrophones(): Microphones {
  const [found, setFound] = useState<Microphones>({ microphones: [] })
  useEffect(() => {
    const read = async () => {
      // Until the microphone has been allowed, browsers hold back names and ids. Devices without
      // an id are filtered out below, since they could not be chosen; those without a name are
      // listed by the first eight characters of their id.
      const devices = await navigator.mediaDevices.enumerateDevices()
      const inputs = devices.filter(({ kind }) => kind === 'audioinput')
      const { state } = await navigator.permissions.query({ name: 'microphone' })
      const isForbidden = state === 'denied'
      // The whole state is replaced, so an earlier problem vanishes once it no longer holds. A
      // denied permission goes before a missing microphone, and the latter is judged by the
      // unfiltered inputs: a lone "default" device still counts as one.
      setFound({
        // The browser names the system's choice as a device of its own.
        microphones: inputs.filter(({ deviceId }) => deviceId && !/^(default|communications)$/.test(deviceId)),
        ...(isForbidden && { problem: 'voice.microphoneForbidden' }),
        ...(!isForbidden && !inputs.length && { problem: 'voice.settings.noMicrophone' }),
      })
    }
    void read()
    navigator.mediaDevices.addEventListener('devicechange', read)
    // Must be given the very function that was added, which is why read is made once inside the
    // effect.
    return () => navigator.mediaDevices.removeEventListener('devicechange', read)
  }, [])
  return found
}
