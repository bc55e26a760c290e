/*
 * Joins two answers of the host into one state and lays the user's pending wishes over it, so a
 * switch moves before the system has followed. Each change adds a wish, waits for the host, reads
 * the state again and then takes away just that wish. A row is there only if the state has
 * something for it, and without any row the group is left out too.
 */
import type { CommandEntry, SystemEntries } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { describeFailure, useText } from '../../texts'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

interface State extends SystemEntries {
  /**
   * Null means there is nothing to switch, which is not the same as false, a login item that is
   * off.
   */
  readonly openAtLogin: boolean | null
}

/**
 * Both questions go out together. If either fails the whole read fails, so there is no state with
 * only one half filled.
 */
async function readState(): Promise<State> {
  const [login, entries] = await Promise.all([hostBridge.loginItem.get(), hostBridge.systemEntries.get()])
  return { ...entries, openAtLogin: login?.openAtLogin ?? null }
}

/** By which ways the operating system opens the app. */
export function SystemSettings() {
  const t = useText()
  const { answer, read } = useHostAnswer(readState)
  /** The system takes a moment; the switches don't. */
  const [wishes, setWishes] = useState<readonly Partial<State>[]>([])
  if (!answer) return null // without one there is nothing to switch
  // Wishes are laid on in the order they were made, and the later one wins: an answer of
  // openAtLogin false with the wishes true and then false gives false. Fields that no wish names
  // keep the host's value.
  const { openAtLogin, apps, command } = wishes.reduce<State>((state, wish) => ({ ...state, ...wish }), answer)
  if (openAtLogin === null && apps === null && !command) return null

  // The work is a promise already under way, as the callers start the host call while building the
  // arguments. Several changes may overlap; each looks after its own wish.
  const change = async (wanted: Partial<State>, work: Promise<unknown>) => {
    setWishes((before) => [...before, wanted])
    try {
      await work
    } catch (failure) {
      // This code gets a text naming the command and its folder, provided there is a command;
      // other failures are described in the general way.
      const isTaken = extractIpcError(failure)?.code === 'ALREADY_EXISTS'
      notices.error(isTaken && command ? takenText(command) : describeFailure(failure))
    }
    // Done after a failure too, so the switch returns to what the system really has. The wish must
    // outlast this read, or the old answer would show for a moment in between.
    await read()
    // Compared by identity, so an equal wish from another change stays until that one is done.
    setWishes((before) => before.filter((wish) => wish !== wanted))
  }
  const takenText = ({ name, folder }: CommandEntry) => t('systemIntegration.commandTaken', { name, folder })
  // The warning that the command is not found is given only while it is on; switched off, it shows
  // the plain hint whatever the path holds.
  const commandHint = ({ isOn, isOnPath, name, folder }: CommandEntry) => {
    const command = `${name} .`
    const isMissed = isOn && !isOnPath
    return t(isMissed ? 'systemIntegration.commandNotFound' : 'systemIntegration.commandHint', { command, folder })
  }

  return (
    <SettingGroup title={t('systemIntegration.title')}>
      {openAtLogin !== null && (
        <SettingRow label={t('systemIntegration.login')}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={openAtLogin}
              onCheckedChange={(isOn) => change({ openAtLogin: isOn }, hostBridge.loginItem.set({ openAtLogin: isOn }))}
            />
          )}
        </SettingRow>
      )}
      {apps !== null && (
        <SettingRow label={t('systemIntegration.apps')} hint={t('systemIntegration.appsHint')}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={apps}
              onCheckedChange={(isOn) => change({ apps: isOn }, hostBridge.systemEntries.set('apps', isOn))}
            />
          )}
        </SettingRow>
      )}
      {command && (
        <SettingRow label={t('systemIntegration.command')} hint={commandHint(command)}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={command.isOn}
              onCheckedChange={(isOn) =>
                change({ command: { ...command, isOn } }, hostBridge.systemEntries.set('command', isOn))
              }
            />
          )}
        </SettingRow>
      )}
    </SettingGroup>
  )
}
