/*
 * Lets the user change the model of a session whose agent runs on a given device. It asks that
 * device's host for its providers, turns the answer into rows for the session's one agent, and
 * shows them in a plain ChoiceMenu. A pick leaves as a settings patch; the component itself stores
 * nothing.
 */
import type { SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { useCallback, useMemo } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { bridgeOfDevice, hostBridge, linkedDevices } from '../../host'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { ChoiceMenu } from './ChoiceMenu'
import { findRow, listModelRows, type ModelChoice, type ModelRow, rowKey } from './modelRows'
import type { SessionSettings } from './SessionControls'

interface ModelElsewhereProps {
  readonly deviceId: string
  readonly settings: SessionSettings
  readonly onChange: (patch: SessionSettingsPatch) => void
  readonly onClosed: () => void
}

/** The model of a session whose agent works on another computer: among those that this agent has there. */
export function ModelElsewhere({ deviceId, settings, onChange, onClosed }: ModelElsewhereProps) {
  const t = useText()
  const { answer } = useHostAnswer(
    useCallback(() => {
      // A session elsewhere can have its agent here.
      const isHere = linkedDevices.getSnapshot().link?.selfDeviceId === deviceId
      // When the device is this computer itself, the local bridge is asked instead of one to a
      // linked device.
      return (isHere ? hostBridge : bridgeOfDevice(deviceId)).maker.listProviders()
    }, [deviceId]),
    useCallback((read: () => void) => linkedDevices.onReturn(deviceId, read), [deviceId]),
  )
  // If neither lookup knows the device, the name stays undefined and the button speaks of some
  // computer.
  const name = useStore(
    linkedDevices,
    ({ devices }) => (linkedDevices.find(deviceId) ?? devices.find((device) => device.deviceId === deviceId))?.name,
  )
  const { agent, providerId, model } = settings
  // Until the host has answered, the rows are built from an empty provider list. If no row is
  // found for the current model, the button shows its bare id.
  const { rows, chosen } = useMemo(() => {
    const selected: ModelChoice = { agent, providerId, modelId: model }
    const groups = listModelRows({ providers: answer?.providers ?? [], agents: [agent], selected, isShown: () => true })
    return { rows: groups.flatMap((group) => group.rows), chosen: findRow(groups, selected) }
  }, [answer, agent, providerId, model])
  // Effort and fast mode are reset with each pick, as they were set for the model before. The id
  // is that of the agent's own entry, or the row's if there is none.
  const choose = ({ provider, entries, modelId }: ModelRow) =>
    onChange({ providerId: provider.id, model: entries.get(agent)?.id ?? modelId, effort: null, fastMode: false })
  return (
    <ChoiceMenu
      label={t('composer.model.list')}
      text={`${chosen?.name ?? model} · ${name ?? t('devices.notice.someComputer')}`}
      value={chosen && rowKey(chosen)}
      choices={rows.map((row) => ({ value: rowKey(row), label: row.name, hint: row.provider.name }))}
      onChoose={(key) => {
        const row = rows.find((one) => rowKey(one) === key)
        // The rows can change while the menu is open; a key that no longer has a row is ignored.
        if (row) choose(row)
      }}
      onClosed={onClosed}
    />
  )
}
