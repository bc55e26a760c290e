import type { SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { useCallback, useMemo } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { bridgeOfDevice, linkedDevices } from '../../host'
import { useText } from '../../texts'
import { ChoiceMenu } from './ChoiceMenu'
import { findRow, listModelRows, type ModelChoice, type ModelRow, rowKey } from './modelRows'
import type { SessionSettings } from './SessionControls'

interface ModelElsewhereProps {
  readonly deviceId: string
  readonly settings: SessionSettings
  readonly onChange: (patch: SessionSettingsPatch) => void
  readonly onClosed: () => void
}

/** The model of a session that lives on another computer, among those that can be had there for its agent. */
export function ModelElsewhere({ deviceId, settings, onChange, onClosed }: ModelElsewhereProps) {
  const t = useText()
  const { answer } = useHostAnswer(
    useCallback(() => bridgeOfDevice(deviceId).maker.listProviders(), [deviceId]),
    useCallback((listener: () => void) => linkedDevices.onReturn(deviceId, listener), [deviceId]),
  )
  const { agent, providerId, model } = settings
  const { rows, chosen } = useMemo(() => {
    const selected: ModelChoice = { agent, providerId, modelId: model }
    const groups = listModelRows({ providers: answer?.providers ?? [], agents: [agent], selected, isShown: () => true })
    return { rows: groups.flatMap((group) => group.rows), chosen: findRow(groups, selected) }
  }, [answer, agent, providerId, model])
  const choose = ({ provider, entries, modelId }: ModelRow) =>
    onChange({ providerId: provider.id, model: entries.get(agent)?.id ?? modelId, effort: null, fastMode: false })
  return (
    <ChoiceMenu
      label={t('composer.model.list')}
      text={chosen?.name ?? model}
      value={chosen && rowKey(chosen)}
      choices={rows.map((row) => ({ value: rowKey(row), label: row.name, hint: row.provider.name }))}
      onChoose={(key) => {
        const row = rows.find((one) => rowKey(one) === key)
        if (row) choose(row)
      }}
      onClosed={onClosed}
    />
  )
}
