/*
 * Shows the switches for remote control of this computer and below them a row for each linked
 * device. Link and devices come from the linkedDevices store; a change goes to the host, and its
 * answer is given back to that store by take. The switch for the screen goes another way, through
 * useScreenViewer. Without a sign-in there is only a row that leads to it, and nothing is drawn
 * while the link state is missing.
 */
import type { DeviceLinkState } from '@marnu/maker-shared/deviceLink/devices'
import { useNavigate } from 'react-router'
import { SIGN_IN_PATH } from '../../common/places'
import { showFailure, tellFailure } from '../../common/tellFailure'
import { useScreenViewer } from '../../common/useScreenViewer'
import { hostBridge, linkedDevices } from '../../host'
import { useIsSignedIn } from '../../stores/account'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'
import { DeviceRow } from './DeviceRow'

const { deviceLink } = hostBridge

/** Who may work on this computer, and on which ones this one works. */
export function DeviceSettings() {
  const t = useText()
  // The store's array is sorted further down by toSorted, which makes a copy, so the shared one
  // keeps its order. This computer comes first, the others follow by name.
  const { link, devices } = useStore(linkedDevices)
  const isSignedIn = useIsSignedIn()
  if (!isSignedIn) return <AccountNeeded />
  if (!link) return null
  // The rows use this as well. What the switches show is read from the link and not from the
  // click, so a failed change shows its failure and leaves the stored state alone. The store's
  // take is passed without its object, so it must work without "this".
  const take = (answer: Promise<DeviceLinkState>) => void answer.then(linkedDevices.take, showFailure)
  const { issue, linkStatus, remoteControlEnabled, keepAwake } = link
  // The hint of the list has room for one message: an issue goes before connecting, and connecting
  // before the note that there are no other devices.
  const problem = issue && t(`devices.settings.issue.${issue}`)
  // The list has this computer, too, once it is there.
  const isConnecting = linkStatus === 'connecting' || !devices.length
  // A list with only this computer in it still counts as having none.
  const others = devices.filter(({ isSelf }) => !isSelf)
  return (
    <>
      <SettingGroup hint={t('devices.settings.hint')}>
        <SettingRow label={t('devices.settings.remote')} hint={t('devices.settings.remoteHint')}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={remoteControlEnabled}
              onCheckedChange={(isOn) => take(deviceLink.setRemoteControlEnabled(isOn))}
            />
          )}
        </SettingRow>
        {remoteControlEnabled && <SeenScreen />}
        {remoteControlEnabled && (
          <SettingRow label={t('devices.settings.keepAwake')} hint={t('devices.settings.keepAwakeHint')}>
            {(label) => (
              <Switch
                aria-labelledby={label}
                checked={keepAwake}
                onCheckedChange={(isOn) => take(deviceLink.setKeepAwake(isOn))}
              />
            )}
          </SettingRow>
        )}
      </SettingGroup>
      <SettingGroup
        title={t('devices.settings.devices')}
        hint={
          problem ?? (isConnecting ? t('devices.settings.connecting') : others.length ? '' : t('devices.settings.none'))
        }
      >
        {devices
          .toSorted((a, b) => Number(b.isSelf) - Number(a.isSelf) || a.name.localeCompare(b.name))
          .map((device) => (
            <DeviceRow key={device.deviceId} device={device} link={link} take={take} />
          ))}
      </SettingGroup>
    </>
  )
}

/** Apart from all else that they may do here. */
function SeenScreen() {
  const t = useText()
  const { state, accept } = useScreenViewer()
  const { isAvailable, isEnabled, loading } = state
  // While it is loading, isAvailable says nothing yet, and the row would call the feature
  // unavailable too early. Once it is known to be missing, the switch is locked only when it is
  // off, so one that is still on can be turned off.
  const isMissing = !isAvailable && !loading
  return (
    <SettingRow
      label={t('remoteDesktop.settings.seen')}
      hint={t(isMissing ? 'remoteDesktop.settings.unavailable' : 'remoteDesktop.settings.seenHint')}
    >
      {(label) => (
        <Switch
          aria-labelledby={label}
          checked={isEnabled}
          disabled={isMissing && !isEnabled}
          onCheckedChange={(isOn) => void tellFailure(() => accept(hostBridge.remoteDesktop.setEnabled(isOn)))}
        />
      )}
    </SettingRow>
  )
}

/**
 * Keeps the hint and the label of the real switch, so the user sees what the sign-in is needed
 * for.
 */
function AccountNeeded() {
  const t = useText()
  const navigate = useNavigate()
  return (
    <SettingGroup hint={t('devices.settings.hint')}>
      <SettingRow label={t('devices.settings.remote')} hint={t('devices.settings.needsAccount')}>
        {() => <Button onClick={() => void navigate(SIGN_IN_PATH)}>{t('account.signIn')}</Button>}
      </SettingRow>
    </SettingGroup>
  )
}
