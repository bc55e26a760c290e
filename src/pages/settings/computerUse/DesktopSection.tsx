/*
 * Shows the driver that reaches other programs' windows: whether it is installed, whether a newer
 * one exists, and which permissions it lacks. `DesktopSection` holds the one status that its rows
 * share. Installing and asking for permissions both answer with a new status, which the rows hand
 * up to `accept`. Permissions and the tool switch appear once the driver is installed. The check
 * for updates is separate: `DriverRow` makes it for itself, and repeats it after an installation.
 */
import type { DriverInstallation, DriverStatus } from '@marnu/maker-shared/channels'
import type { TextKey } from '@marnu/maker-shared/texts'
import { useCallback, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { missingKeyOf } from './driverStates'
import { ToolGroupSwitch } from './ToolGroupSwitch'
import { useDriverStatus } from './useDriverStatus'

/** Other programs' windows: the driver that reaches them, and what the system lets it do. */
export function DesktopSection() {
  const t = useText()
  const { status, isReading, read, accept } = useDriverStatus()
  return (
    <SettingGroup title={t('settings.computerUse.desktop.title')} hint={t('settings.computerUse.desktop.hint')}>
      <DriverRow status={status} onInstalled={accept} />
      {status?.installed && (
        <>
          <PermissionRow status={status} isReading={isReading} onAsked={accept} onCheck={() => void read()} />
          <ToolGroupSwitch
            group="computer"
            label={t('settings.computerUse.desktop.allow')}
            hint={t('settings.computerUse.desktop.allowHint')}
          />
        </>
      )}
    </SettingGroup>
  )
}

interface DriverRowProps {
  /**
   * Undefined means not read yet, which is not the same as absent: the install button waits for
   * `installed` to be false.
   */
  readonly status: DriverStatus | undefined
  readonly onInstalled: (status: DriverStatus) => void
}

function DriverRow({ status, onInstalled }: DriverRowProps) {
  const t = useText()
  // A plain boolean, so the callback below stays the same when a new status object says the same
  // thing. It changes when a driver appears or goes, and the update check is then made with the
  // new value.
  const isThere = status?.installed === true
  // Who has no driver yet asks nobody for a newer one.
  const { answer: update, read } = useHostAnswer(
    useCallback(async () => (isThere ? hostBridge.maker.computer.driverUpdate() : undefined), [isThere]),
  )
  const [isInstalling, setInstalling] = useState(false)
  // Holds the trouble of the last attempt. It is cleared when a new one starts and takes
  // precedence over an error in the status.
  const [failure, setFailure] = useState<string>()
  // An installation can fail in two ways: the host answers with a reason, or the call itself
  // throws. Both end as text in the row.
  const install = async () => {
    setInstalling(true)
    setFailure(undefined)
    try {
      const result = await hostBridge.maker.computer.installDriver()
      // The reason becomes a sentence, with the host's detail after it if there is one;
      // `filter(Boolean)` keeps an empty detail from leaving a stray space.
      if (result.ok) onInstalled(result.status)
      else setFailure([t(obstacleKeyOf(result.reason)), result.detail].filter(Boolean).join(' '))
      // Asks about updates again, so that an offer just taken up doesn't linger. A refused
      // installation gets here too, a thrown one doesn't.
      await read()
    } catch (error) {
      setFailure(describeFailure(error))
    }
    // Reached on either path, because the `catch` doesn't throw again.
    setInstalling(false)
  }
  // The host may report an update under way that wasn't started by this button; the row is busy
  // then as well.
  const isBusy = isInstalling || update?.updating === true
  // The version to offer, or something falsy. With `updateAvailable` true and `latestVersion`
  // '2.1' it is '2.1', and the button offers that update. Without a version, an installed driver
  // gets no button.
  const newer = update?.updateAvailable && update.latestVersion
  return (
    <SettingRow
      label={t('settings.computerUse.desktop.driver')}
      hint={<span role="status">{isBusy ? t('settings.computerUse.desktop.installing') : describe(t, status)}</span>}
      error={failure ?? (status?.error && t('settings.computerUse.desktop.faulty', { detail: status.error }))}
    >
      {(label) =>
        (newer || status?.installed === false) && (
          <Button aria-describedby={label} busy={isBusy} onClick={() => void install()}>
            {newer
              ? t('settings.computerUse.desktop.update', { version: newer })
              : t('settings.computerUse.desktop.install')}
          </Button>
        )
      }
    </SettingRow>
  )
}

/**
 * All reasons but one share the texts of the local providers, so a new reason needs its text
 * there.
 */
const obstacleKeyOf = (reason: Extract<DriverInstallation, { ok: false }>['reason']): TextKey =>
  reason === 'not-listed' ? 'settings.computerUse.desktop.notListed' : `settings.providers.local.problem.${reason}`

/**
 * The order matters: an unread status must not be called absent, and the version is looked at only
 * for an installed driver, which may not tell it.
 */
function describe(t: ReturnType<typeof useText>, status: DriverStatus | undefined): string {
  if (!status) return t('settings.computerUse.desktop.reading')
  if (!status.installed) return t('settings.computerUse.desktop.absent')
  const { version } = status
  return version ? t('settings.computerUse.desktop.version', { version }) : t('settings.computerUse.desktop.installed')
}

interface PermissionRowProps {
  readonly status: DriverStatus
  readonly isReading: boolean
  readonly onAsked: (status: DriverStatus) => void
  readonly onCheck: () => void
}

function PermissionRow({ status, isReading, onAsked, onCheck }: PermissionRowProps) {
  const t = useText()
  // The key of the text that says what is missing, or something falsy if nothing is.
  const missing = missingKeyOf(status, hostBridge.platform)
  // The system's answer couldn't be had, which differs from a refusal: it offers a new check, but
  // no button to grant.
  const isUnknown = status.permissionState?.status === 'unknown'
  // Text or false. A missing permission goes before it in the row's error, and `|| undefined`
  // there turns the false into no error.
  const unknown =
    isUnknown && t('settings.computerUse.desktop.unknown', { detail: status.permissionState?.reason ?? '' })
  const ask = () =>
    tellFailure(async () => {
      // The answer carries the status after asking, so no further read is needed. The button for
      // this shows on macOS only; elsewhere the user can just check again.
      const { status: found } = await hostBridge.maker.computer.grantPermissions({ showGuide: true })
      onAsked(found)
    })
  return (
    <SettingRow
      label={t('settings.computerUse.desktop.permissions')}
      hint={<span role="status">{t('settings.computerUse.desktop.ready')}</span>}
      error={missing ? t(missing) : unknown || undefined}
    >
      {(label) => (
        <>
          {missing && hostBridge.platform === 'darwin' && (
            <Button aria-describedby={label} onClick={() => void ask()}>
              {t('settings.computerUse.desktop.grant')}
            </Button>
          )}
          {(missing || unknown) && (
            <Button aria-describedby={label} busy={isReading} onClick={onCheck}>
              {t('settings.computerUse.desktop.check')}
            </Button>
          )}
        </>
      )}
    </SettingRow>
  )
}
