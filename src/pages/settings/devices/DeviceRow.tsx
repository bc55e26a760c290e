/*
 * Shows one linked device as a row of the settings: its name, a line about its state, and the
 * actions that fit it. What is offered is worked out from device and link on each render, and the
 * row itself only remembers whether the name is being edited. Calls that answer with a new link
 * state are handed to take, while renaming and the remote screen report nothing but their
 * failures.
 */
import { type DeviceEntry, type DeviceLinkState, isComputer } from '@marnu/maker-shared/deviceLink/devices'
import { useState } from 'react'
import { TitleField } from '../../common/TitleField'
import { showFailure, tellFailure } from '../../common/tellFailure'
import { timeAgo } from '../../common/timeAgo'
import { useNow } from '../../common/useNow'
import { hostBridge } from '../../host'
import { currentLocale, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

const { deviceLink } = hostBridge
const A_MINUTE = 60_000

interface DeviceRowProps {
  readonly device: DeviceEntry
  readonly link: DeviceLinkState
  /**
   * Gets the promise itself and not its result, so the parent deals with the new state and with a
   * failure alike.
   */
  readonly take: (answer: Promise<DeviceLinkState>) => void
}

export function DeviceRow({ device, link, take }: DeviceRowProps) {
  const t = useText()
  const [isRenaming, setRenaming] = useState(false)
  const { deviceId, name, isSelf, remoteControlEnabled } = device
  const isShutOut = link.revokedControllers.includes(deviceId)
  const state = useDeviceState(device)
  const rename = (typed: string | null) => {
    setRenaming(false)
    // A null becomes undefined here and changes nothing. A field with only spaces becomes an empty
    // string, which goes out as null, and a name left as it was is not sent.
    const next = typed?.trim()
    // Without a name of the user's it is called as it calls itself.
    if (next !== undefined && next !== name) deviceLink.renameDevice(deviceId, next || null).catch(showFailure)
  }
  const shutOut = async () => {
    const isSure = await confirm({
      title: t('devices.settings.shutOutTitle', { name }),
      description: t('devices.settings.shutOutText'),
      confirmText: t('devices.settings.shutOutConfirm'),
      destructive: true,
    })
    if (isSure) take(deviceLink.revokeController(deviceId))
  }
  // Does not ask whether the device is online: the switch can be set for one that is away, and
  // only the button for its screen needs it to be there.
  const canWorkThere = !isSelf && isComputer(device) && remoteControlEnabled
  // The link names those that are turned off, so a device it does not mention counts as shown.
  const isShown = !link.disabledControlDeviceIds.includes(deviceId)
  return (
    <SettingRow
      label={
        isRenaming ? <TitleField title={name} label={t('devices.settings.newName', { name })} onDone={rename} /> : name
      }
      hint={[
        isSelf && t('devices.settings.self'),
        state,
        canWorkThere && t(isShown ? 'devices.settings.shown' : 'devices.settings.notShown'),
        isShutOut && t('devices.settings.isShutOut'),
      ]
        .filter(Boolean)
        .join(' · ')}
      actions={
        <>
          {canWorkThere && device.online && (
            <Button
              variant="quiet"
              onClick={() => void tellFailure(() => hostBridge.remoteDesktopViewer.open({ deviceId, name }))}
            >
              {t('remoteDesktop.settings.see')}
            </Button>
          )}
          <Button variant="quiet" onClick={() => setRenaming(true)}>
            {t('devices.settings.rename')}
          </Button>
          {!isSelf && !isShutOut && link.remoteControlEnabled && (
            <Button variant="quiet" onClick={() => void shutOut()}>
              {t('devices.settings.shutOut')}
            </Button>
          )}
        </>
      }
    >
      {() => (
        <>
          {isShutOut && (
            <Button onClick={() => take(deviceLink.restoreController(deviceId))}>{t('devices.settings.letIn')}</Button>
          )}
          {canWorkThere && (
            <Switch
              aria-label={t('devices.settings.control', { name })}
              checked={isShown}
              onCheckedChange={(isOn) => take(deviceLink.setControlEnabled(deviceId, isOn))}
            />
          )}
        </>
      )}
    </SettingRow>
  )
}

/**
 * The empty string for this computer is dropped by the filter of the hint, so no stray dot is
 * left. An online computer with its remote control off reads as closed, but a device that is no
 * computer reads as online whatever that setting says.
 */
function useDeviceState({ isSelf, online, lastSeenAt, remoteControlEnabled, ...device }: DeviceEntry): string {
  const t = useText()
  // Stands before the first return because hooks have to run on every render.
  const now = useNow(A_MINUTE)
  if (isSelf) return ''
  if (online)
    return t(remoteControlEnabled || !isComputer(device) ? 'devices.settings.online' : 'devices.settings.closed')
  if (lastSeenAt === null) return t('devices.settings.offline')
  return t('devices.settings.lastSeen', { when: timeAgo(lastSeenAt, now, currentLocale()) })
}
