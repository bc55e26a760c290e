/*
 * Renders the behaviour settings of one bot as rows: a choice of reactions, two quoting switches,
 * and one switch for each group the host lists. It keeps no copy of the behaviour: each control
 * reads from the `behavior` prop and reports a patch through `onChange`, and the new value shows
 * once the parent passes it back down.
 */
import { IM_REACTIONS, type ImBehavior, type ImChannel } from '@marnu/maker-shared/im'
import { useCallback } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Select } from '../../ui/Select'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

interface BehaviorRowsProps {
  readonly channel: ImChannel
  readonly behavior: ImBehavior
  readonly isBusy: boolean
  /**
   * The patch carries just the field that changed; the others are not repeated.
   */
  readonly onChange: (patch: Partial<ImBehavior>) => void
}

/** How a bot marks and quotes messages, and in which groups it need not be called. */
export function BehaviorRows({ channel, behavior, isBusy, onChange }: BehaviorRowsProps) {
  const t = useText()
  // The callback is memoised by channel, so the hook gets the same question on each render and a
  // different one only for another channel. Until an answer is there the list is empty and no
  // group rows appear.
  const { answer: groups = [] } = useHostAnswer(useCallback(() => hostBridge.im.listGroups(channel), [channel]))
  const { emojiReactions, groupActivation } = behavior
  return (
    <>
      <SettingRow label={t('im.relay.behavior.emojiReactions')}>
        {(label) => (
          <Select
            aria-labelledby={label}
            value={emojiReactions}
            options={IM_REACTIONS.map((value) => ({ value, label: t(`im.settings.reactions.${value}`) }))}
            onValueChange={(value) => onChange({ emojiReactions: value })}
          />
        )}
      </SettingRow>
      {(['replyQuoteDm', 'replyQuoteGroup'] as const).map((name) => (
        <SettingRow key={name} label={t(`im.relay.behavior.${name}`)}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={behavior[name]}
              disabled={isBusy}
              onCheckedChange={(isOn) => onChange({ [name]: isOn })}
            />
          )}
        </SettingRow>
      ))}
      {groups.map(({ chatId, name }) => (
        <SettingRow
          key={chatId}
          label={t('im.settings.uncalled', { name: name || chatId })}
          hint={t('im.settings.uncalledHint')}
        >
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={groupActivation.includes(chatId)}
              disabled={isBusy}
              onCheckedChange={(isOn) => {
                // Taking the id out first keeps it from being listed twice: with ["a", "b"],
                // switching "b" on gives ["a", "b"] and switching it off gives ["a"]. The patch
                // holds the whole list, so ids of groups that are not shown here are carried
                // along.
                const others = groupActivation.filter((id) => id !== chatId)
                onChange({ groupActivation: isOn ? [...others, chatId] : others })
              }}
            />
          )}
        </SettingRow>
      ))}
    </>
  )
}
