import {
  MAX_PROVIDER_WEIGHT,
  PROVIDER_GROUP_STRATEGIES,
  type ProviderGroup,
  type ProviderView,
} from '@marnu/maker-shared/channels'
import { sharedModels } from '@marnu/model-providers/standIns'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { currentLocale, useText } from '../../texts'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

const ALONE: ProviderGroup = { strategy: 'order', members: [] }

/** Which other providers go on with the sessions of this one. Nothing while none has the same models. */
export function StandIns({ provider }: { readonly provider: ProviderView }) {
  const t = useText()
  const { snapshot } = useProviderCatalog()
  const { answer: known } = useHostAnswer(askForGroups, hostBridge.providerGroup.onChanged)
  const group = known?.groups[provider.id] ?? ALONE
  const rows = (snapshot?.providers ?? []).flatMap((other) => {
    if (other.id === provider.id) return []
    const isMember = group.members.includes(other.id)
    const count = other.connected && !other.suspended ? sharedModels(provider, other).length : 0
    return count || isMember ? [{ other, isMember, count }] : []
  })
  // Its own agent goes there without the app, so nobody could step in.
  const isPassedBy = Object.values(provider.routing).some((routing) => routing.authStrategy === 'oauth-passthrough')
  if (!known || !rows.length || isPassedBy) return null

  const toggle = (id: string, isOn: boolean) => {
    const others = group.members.filter((member) => member !== id)
    void setGroup(provider.id, { ...group, members: isOn ? [...others, id] : others })
  }
  const coolingUntil = (id: string) => {
    const until = known.cooling[id]
    const time = until && new Intl.DateTimeFormat(currentLocale(), { timeStyle: 'short' }).format(until)
    return time ? t('settings.providers.group.cooling', { time }) : undefined
  }
  return (
    <SettingGroup title={t('settings.providers.group.title')} hint={t('settings.providers.group.text')}>
      {rows.map(({ other, isMember, count }) => (
        <SettingRow
          key={other.id}
          label={other.name}
          hint={coolingUntil(other.id) ?? t('settings.providers.group.shared', { count })}
        >
          {(label) => (
            <Switch aria-labelledby={label} checked={isMember} onCheckedChange={(on) => toggle(other.id, on)} />
          )}
        </SettingRow>
      ))}
      {group.members.length > 0 && (
        <SettingRow label={t('settings.providers.group.use')} hint={coolingUntil(provider.id)}>
          {(label) => (
            <Select
              aria-labelledby={label}
              value={group.strategy}
              options={PROVIDER_GROUP_STRATEGIES.map((value) => ({
                value,
                label: t(`settings.providers.group.strategies.${value}`),
              }))}
              onValueChange={(strategy) => void setGroup(provider.id, { ...group, strategy })}
            />
          )}
        </SettingRow>
      )}
      {group.members.length > 0 && group.strategy === 'weight' && (
        <Weights
          group={group}
          providers={[provider, ...rows.flatMap(({ other, isMember }) => (isMember ? other : []))]}
          onChange={(weights) => void setGroup(provider.id, { ...group, weights })}
        />
      )}
    </SettingGroup>
  )
}

const WEIGHTS = Array.from({ length: MAX_PROVIDER_WEIGHT }, (_, index) => String(index + 1))

interface WeightsProps {
  readonly group: ProviderGroup
  readonly providers: readonly ProviderView[]
  readonly onChange: (weights: NonNullable<ProviderGroup['weights']>) => void
}

function Weights({ group: { weights = {} }, providers, onChange }: WeightsProps) {
  const t = useText()
  const weightOf = (id: string) => weights[id] ?? 1
  const all = providers.reduce((sum, { id }) => sum + weightOf(id), 0)
  const percent = new Intl.NumberFormat(currentLocale(), { style: 'percent', maximumFractionDigits: 0 })
  return providers.map(({ id, name }) => (
    <SettingRow
      key={id}
      label={t('settings.providers.group.share', { name })}
      hint={t('settings.providers.group.part', { percent: percent.format(weightOf(id) / all) })}
    >
      {(label) => (
        <Select
          aria-labelledby={label}
          value={String(weightOf(id))}
          options={WEIGHTS.map((value) => ({ value, label: value }))}
          onValueChange={(value) => onChange({ ...weights, [id]: Number(value) })}
        />
      )}
    </SettingRow>
  ))
}

const askForGroups = () => hostBridge.providerGroup.command({ action: 'list' })

const setGroup = (providerId: string, group: ProviderGroup) =>
  tellFailure(() => hostBridge.providerGroup.command({ action: 'set', providerId, group }))
