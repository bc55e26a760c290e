/*
 * Puts together the chat app page from the bots that `useBots` supplies. A change made in a bot's
 * rows goes back through `accept`, and the defaults below follow from the same list.
 */
import { useText } from '../../texts'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { BotRows } from './BotRows'
import { ChatDefaults } from './ChatDefaults'
import { RelaySettings } from './RelaySettings'
import { useBots } from './useBots'
import { WecomGroupRow } from './WecomGroupRow'

/** Bots through which the user writes to agents from elsewhere. */
export function ChatAppSettings() {
  const t = useText()
  const { bots, failure, accept } = useBots()
  // Holds each channel that is not idle, so bots that are offline or in error are included. Before
  // the bots are known it is empty, which hides the defaults.
  const connected = bots?.flatMap(({ channel, status }) => (status.kind === 'idle' ? [] : [channel])) ?? []
  return (
    <>
      <SettingGroup title={t('im.settings.bots')} hint={t('im.settings.hint')}>
        {failure && (
          <SettingRow label={t('im.settings.bots')} error={failure}>
            {() => null}
          </SettingRow>
        )}
        {bots?.map((bot) => (
          <BotRows key={bot.channel} bot={bot} onChange={accept} />
        ))}
        {bots && <WecomGroupRow />}
      </SettingGroup>
      {connected.length > 0 && <ChatDefaults channels={connected} />}
      <RelaySettings />
    </>
  )
}
