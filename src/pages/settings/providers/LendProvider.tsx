/*
 * Shows a switch that lends this provider to the account's other computers, with a hint on how
 * many tokens each has used. The use comes from the host for a fixed span of days; entries of
 * other providers are skipped and the rest are added up by device name. The switch shows the state
 * in provider and sends a change to the host, without a copy of its own.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { isReplaceable } from '@marnu/model-providers/standIns'
import { formatTokens } from '../../common/money'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge, linkedDevices } from '../../host'
import { useText } from '../../texts'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'

/** Lets the account's other computers use a provider of this one. Nothing where they are not let in at all. */
export function LendProvider({ provider }: { readonly provider: ProviderView }) {
  const t = useText()
  const { link, devices } = useStore(linkedDevices)
  const { answer: use = [] } = useHostAnswer(askForUse, hostBridge.spending.onChanged)
  const { id, remoteInvocationEnabled: isLent = false, routing } = provider
  const canBeLent = Object.values(routing).some(isReplaceable)
  // One replaceable route is enough to lend. A provider that is already lent keeps its switch even
  // with remote control off, so lending can still be ended.
  if (!canBeLent || !(link?.remoteControlEnabled || isLent)) return null
  const tokensByName = new Map<string, number>()
  for (const { providerId, usedFor, tokens } of use) {
    if (providerId !== id) continue
    const name = devices.find(({ deviceId }) => deviceId === usedFor)?.name ?? t('settings.providers.lend.others')
    // Sums go by name, not by device: two devices missing from the list, with 1,000 and 500
    // tokens, become a single entry of 1,500.
    tokensByName.set(name, (tokensByName.get(name) ?? 0) + tokens)
  }
  // Without any use this is an empty string, and the hint then leaves out its second sentence.
  const borrowers = [...tokensByName].map(([name, tokens]) => `${name} ${formatTokens(tokens)}`).join(' · ')
  return (
    <SettingGroup>
      <SettingRow
        label={t('settings.providers.lend.title')}
        hint={[t('settings.providers.lend.text'), borrowers && t('settings.providers.lend.used', { borrowers })]
          .filter(Boolean)
          .join(' ')}
      >
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={isLent}
            onCheckedChange={(isOn) => void tellFailure(() => hostBridge.providerGroup.setLent(id, isOn))}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}

const USE_DAYS = 30
/**
 * Defined outside the component, so each render passes the same function to useHostAnswer.
 */
const askForUse = () => hostBridge.spending.readUseOfOthers(USE_DAYS)
