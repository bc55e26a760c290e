/*
 * Draws one switch for a whole group of tools, which is on when the group is missing from the
 * host's list of those that are off everywhere.
 */
import type { ToolGroup } from '@marnu/maker-shared/channels'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

interface ToolGroupSwitchProps {
  readonly group: ToolGroup
  readonly label: string
  readonly hint: string
}

/** Whether agents get these tools at all. */
export function ToolGroupSwitch({ group, label, hint }: ToolGroupSwitchProps) {
  // The list is inverted: with ['android'] the switch for 'android' is off. Until there is an
  // answer it is off and disabled.
  const { answer, failure, read } = useHostAnswer(hostBridge.toolGroups.listOffEverywhere)
  // Reads only after the write has ended, as the switch shows the list and not the click.
  const switchTo = async (isOn: boolean) => {
    await tellFailure(() => hostBridge.toolGroups.setEnabledEverywhere(group, isOn))
    await read()
  }
  return (
    <SettingRow label={label} hint={hint} {...(failure && { error: failure })}>
      {(labelId) => (
        <Switch
          checked={answer !== undefined && !answer.includes(group)}
          disabled={answer === undefined}
          onCheckedChange={(isOn) => void switchTo(isOn)}
          aria-labelledby={labelId}
        />
      )}
    </SettingRow>
  )
}
