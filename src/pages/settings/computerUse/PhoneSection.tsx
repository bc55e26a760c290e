/*
 * Turns one Android status into the rows of a settings group: adb while it isn't available, the
 * phones, a notice, and the default phone with the switch for the tools. PhoneSection takes
 * status, failure and change from usePhones and hands them down, so the rows keep no status of
 * their own. Preparing adb and choosing a phone both go through change, and the status that the
 * host answers with redraws the section.
 */
import type { AndroidDevice, AndroidStatus } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { androidNoticeFor } from './phoneNotice'
import { ToolGroupSwitch } from './ToolGroupSwitch'
import { usePhones } from './usePhones'

/** Android phones: what reaches them, which are connected, and the one that agents use. */
export function PhoneSection() {
  const t = useText()
  const { status, failure, change } = usePhones()
  // False before the first answer as well, so AdbRow stands there from the start and says that the
  // status is being read.
  const isThere = status?.adb_available === true
  // A notice gets a row of its own only if no listed phone is in that same state, because
  // DeviceRow already shows the text as its error. One phone that is 'offline' therefore gives one
  // message, while an empty list with the issue 'NO_DEVICE' gives the row for 'connect'.
  const notice = status && androidNoticeFor(status)
  const devices = status?.devices ?? []
  return (
    <SettingGroup title={t('settings.computerUse.phone.title')} hint={t('settings.computerUse.phone.hint')}>
      {!isThere && <AdbRow status={status} failure={failure} change={change} />}
      {devices.map((device) => (
        <DeviceRow key={device.device_serial} device={device} />
      ))}
      {notice && !devices.some(({ state }) => state === notice) && (
        <SettingRow
          label={t('settings.computerUse.phone.none')}
          hint={<span role="status">{t(`settings.computerUse.phone.notice.${notice}`)}</span>}
        >
          {() => null}
        </SettingRow>
      )}
      {isThere && (
        <>
          <DefaultRow status={status} change={change} failure={failure} />
          <ToolGroupSwitch
            group="android"
            label={t('settings.computerUse.phone.allow')}
            hint={t('settings.computerUse.desktop.allowHint')}
          />
        </>
      )}
    </SettingGroup>
  )
}

/**
 * The types of failure and change follow what usePhones returns. The status is undefined until the
 * first look has answered; DefaultRow narrows it, since it is drawn only once adb is there.
 */
interface PhonesProps extends Pick<ReturnType<typeof usePhones>, 'failure' | 'change'> {
  readonly status: AndroidStatus | undefined
}

/** Without adb there is no way to a phone. */
function AdbRow({ status, failure, change }: PhonesProps) {
  const t = useText()
  const [isLoading, setLoading] = useState(false)
  // One that is there and doesn't work is no reason for another one.
  const isAbsent = status?.adb_path_source === 'fallback'
  // A true isAbsent also proves that there is a status, which is why it is read here without a
  // check.
  const canLoad = isAbsent && status.adb_preparation?.supported === true
  // A request that fails doesn't reject here: usePhones catches it and keeps it as failure. So the
  // busy state ends after a failed download too.
  const load = async () => {
    setLoading(true)
    await change(hostBridge.android.prepareAdb)
    setLoading(false)
  }
  const words = () => {
    if (isLoading) return t('settings.computerUse.phone.downloading')
    if (!status) return t('settings.computerUse.desktop.reading')
    return t(canLoad ? 'settings.computerUse.phone.absent' : 'settings.computerUse.phone.notForThis')
  }
  // While a download is on offer, a fixed sentence takes the place of the failure's own text. It
  // also goes before fault, which is for an adb that was found but isn't available, such as one
  // with the source 'path'.
  const problem = failure && canLoad ? t('settings.computerUse.phone.notDownloaded') : failure
  const fault =
    status && !isAbsent ? t('settings.computerUse.desktop.faulty', { detail: status.error ?? '' }) : undefined
  return (
    <SettingRow
      label={t('settings.computerUse.phone.adb')}
      hint={<span role="status">{words()}</span>}
      error={isLoading ? undefined : (problem ?? fault)}
    >
      {(label) =>
        canLoad && (
          <Button aria-describedby={label} busy={isLoading} onClick={() => void load()}>
            {t('settings.computerUse.phone.download')}
          </Button>
        )
      }
    </SettingRow>
  )
}

function DeviceRow({ device }: { readonly device: AndroidDevice }) {
  const t = useText()
  const { state } = device
  // Just these two states have a notice text that can be looked up by the state's name. Others get
  // the "not ready" words alone, with the state cut to 60 characters.
  const isFaulty = state === 'unauthorized' || state === 'offline'
  const words =
    state === 'device'
      ? t('settings.computerUse.phone.ready')
      : t('settings.computerUse.phone.notReady', { state: state.slice(0, 60) })
  return (
    <SettingRow
      label={nameOf(device)}
      hint={<span role="status">{words}</span>}
      error={isFaulty ? t(`settings.computerUse.phone.notice.${state}`) : undefined}
    >
      {() => null}
    </SettingRow>
  )
}

/** Stands for the phone that is connected, whichever that is. */
const ANY = ' '

/** Whoever has one phone has nothing to choose. */
function DefaultRow({ status, change, failure }: PhonesProps & { readonly status: AndroidStatus }) {
  const t = useText()
  // A chosen serial of null stands for any phone. Select shows ANY for it, and the handler turns
  // ANY back into null before it reaches the host.
  const { devices, configured_default_device_serial: chosen, issue } = status
  // One phone without a choice needs no row. An earlier choice keeps the row even then, so that it
  // can be undone, and so does a failure, which has no other row to appear in once adb is there.
  if (devices.length < 2 && !chosen && !failure) return null
  // If 'x' is chosen and just 'phone-0' is connected, 'x' is away: the row says so, and optionsOf
  // adds 'x' at the end so that the selected value still has an option.
  const isAway = chosen !== null && !devices.some(({ device_serial }) => device_serial === chosen)
  const away = isAway ? t('settings.computerUse.phone.chosenIsAway') : undefined
  return (
    <SettingRow
      label={t('settings.computerUse.phone.default')}
      hint={t(`settings.computerUse.phone.${issue === 'MULTIPLE_DEVICES' ? 'several' : 'defaultHint'}`)}
      error={failure ?? away}
    >
      {(label) => (
        <Select
          aria-labelledby={label}
          value={chosen ?? ANY}
          onValueChange={(value) =>
            void change(() => hostBridge.android.setDefaultDevice(value === ANY ? null : value))
          }
          options={optionsOf(t, devices, isAway ? chosen : null)}
        />
      )}
    </SettingRow>
  )
}

function optionsOf(t: Translate, devices: readonly AndroidDevice[], away: string | null) {
  // The count includes the device itself, so 1 means that no other has its model. Two phones of
  // the model 'A_1' with the serials s1 and s2 become "A 1 (s1)" and "A 1 (s2)".
  const isAlone = (device: AndroidDevice) => devices.filter(({ model }) => model === device.model).length === 1
  return [
    { value: ANY, label: t('settings.computerUse.phone.any') },
    ...devices.map((device) => ({
      value: device.device_serial,
      label: isAlone(device) ? nameOf(device) : `${nameOf(device)} (${device.device_serial})`,
    })),
    ...(away === null ? [] : [{ value: away, label: away }]),
  ]
}

/** adb writes "_" for a blank. One that hasn't allowed anything yet doesn't say its model. */
const nameOf = ({ model, device_serial }: AndroidDevice): string => model?.replaceAll('_', ' ') ?? device_serial
