/*
 * Lets the user pick, order and weigh the providers that step in for this one. The group held by
 * the host is the only lasting state: each change builds a whole new group and sends it with
 * setGroup, and the change event from the host leads to the new display. Rows are joined from the
 * group's members, the catalog and the computers that lend providers. The section stays hidden
 * where there is nobody to choose or nobody could step in.
 */
import {
  MAX_PROVIDER_WEIGHT,
  PROVIDER_GROUP_STRATEGIES,
  type ProviderGroup,
  type ProviderView,
} from '@marnu/maker-shared/channels'
import { ArrowDown, ArrowUp } from 'lucide-react'
import { useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { currentLocale, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import unseen from '../../ui/unseen.module.css'
import { useRowOrder } from '../../ui/useRowOrder'
import { useSpendingHistory } from '../usage/useSpendingHistory'
import { describeStandIn, type StandIn, standInsFor } from './standInRows'

/**
 * Used for a provider that has no group stored, so the first switch turned on creates one with the
 * strategy 'order'.
 */
const ALONE: ProviderGroup = { strategy: 'order', members: [] }
const DRAG_TYPE = 'application/x-marnu-stand-in'
const USE_DAYS = 30

/** Which other providers go on with the sessions of this one. Nothing while none has the same models. */
export function StandIns({ provider }: { readonly provider: ProviderView }) {
  const t = useText()
  const { snapshot } = useProviderCatalog()
  const { answer: known } = useHostAnswer(askForGroups, hostBridge.providerGroup.onChanged)
  const { answer: computers = [] } = useHostAnswer(askForComputers, onComputersChanged)
  const { shown: use } = useSpendingHistory(USE_DAYS)
  // Holds the last move as text for the hidden status line, which tells screen readers where the
  // row went.
  const [news, setNews] = useState('')
  const group = known?.groups[provider.id] ?? ALONE
  const { members } = group
  // The place is an index in the list without the moved row, so that row is taken out before it is
  // put in again. With members a, b, c, moving a to place 1 leaves b, c and gives b, a, c; the
  // announcement counts from one and says 2 of 3.
  const { move, rowProps, keepFocus } = useRowOrder({
    dragType: DRAG_TYPE,
    items: members,
    idOf: (id) => id,
    onMove(id, _position, place) {
      setNews(t('settings.providers.group.moved', { place: place + 1, count: members.length }))
      const others = members.filter((member) => member !== id)
      void setGroup(provider.id, { ...group, members: others.toSpliced(place, 0, id) })
    },
  })
  // The move buttons and rowProps use a row's index as its index in members, so the members must
  // come first here and in the group's order.
  const rows = standInsFor(provider, { members, providers: snapshot?.providers ?? [], computers })
  // Its own agent goes there without the app, so nobody could step in.
  const isPassedBy = Object.values(provider.routing).some((routing) => routing.authStrategy === 'oauth-passthrough')
  // This return has to stay below all the hooks, since React needs them to run in the same order
  // on each render. Until the groups are known nothing is shown, so no change can be built on the
  // empty default.
  if (!known || !rows.length || isPassedBy) return null

  // The id is filtered out first in both directions, so it cannot end up in the group twice.
  // Turned on, it goes to the end: a, b with c gives a, b, c. The other fields of the group,
  // weights included, are kept.
  const toggle = (id: string, isOn: boolean) => {
    // Called before the change, because a row that joins or leaves the group can move to another
    // position in the list.
    keepFocus()
    const others = members.filter((member) => member !== id)
    void setGroup(provider.id, { ...group, members: isOn ? [...others, id] : others })
  }
  const nameOf = ({ name, computer }: StandIn) =>
    computer ? t('settings.providers.group.onComputer', { name, computer: computer.name }) : name
  // One member alone has no order to change, so the handles and arrows appear from two on.
  const isOrdered = members.length > 1
  return (
    <SettingGroup title={t('settings.providers.group.title')} hint={t('settings.providers.group.text')}>
      {rows.map((row, index) => (
        <SettingRow
          key={row.id}
          label={nameOf(row)}
          hint={describeStandIn(t, row, { groups: known, days: use?.history.days ?? [] })}
          order={row.isMember && isOrdered ? rowProps(row.id, index) : undefined}
          actions={
            row.isMember &&
            isOrdered && (
              <>
                <IconButton
                  label={t('settings.providers.group.moveUp')}
                  icon={<ArrowUp size={14} />}
                  disabled={index === 0}
                  onClick={() => move(row.id, index - 1)}
                />
                <IconButton
                  label={t('settings.providers.group.moveDown')}
                  icon={<ArrowDown size={14} />}
                  disabled={index === members.length - 1}
                  onClick={() => move(row.id, index + 2)}
                />
              </>
            )
          }
        >
          {(label) => (
            <Switch aria-labelledby={label} checked={row.isMember} onCheckedChange={(on) => toggle(row.id, on)} />
          )}
        </SettingRow>
      ))}
      {members.length > 0 && (
        <SettingRow
          label={t('settings.providers.group.use')}
          hint={describeStandIn(t, { id: provider.id, name: provider.name }, { groups: known, days: [] })}
        >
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
      {members.length > 0 && group.strategy === 'weight' && (
        <Weights
          group={group}
          providers={[provider, ...rows.filter(({ isMember }) => isMember)].map((one) => ({
            id: one.id,
            name: nameOf(one),
          }))}
          onChange={(weights) => void setGroup(provider.id, { ...group, weights })}
        />
      )}
      <p role="status" className={unseen.unseen}>
        {news}
      </p>
    </SettingGroup>
  )
}

/**
 * The values are strings because Select works with them; Weights turns the chosen one back into a
 * number. They run from "1" to the maximum, so zero cannot be chosen.
 */
const WEIGHTS = Array.from({ length: MAX_PROVIDER_WEIGHT }, (_, index) => String(index + 1))

interface WeightsProps {
  readonly group: ProviderGroup
  readonly providers: readonly { readonly id: string; readonly name: string }[]
  readonly onChange: (weights: NonNullable<ProviderGroup['weights']>) => void
}

/**
 * Draws one row for the provider itself and each member, with its weight and the share that
 * results. With weights 3 and 1 the sum is 4, so the rows read 75% and 25%. Shares are rounded one
 * by one and need not add up to 100: three equal weights give 33% each.
 */
function Weights({ group: { weights = {} }, providers, onChange }: WeightsProps) {
  const t = useText()
  // A provider without a stored weight counts as 1, both in the sum and as the selected value.
  const weightOf = (id: string) => weights[id] ?? 1
  // Sums over the providers shown, not over the stored weights: those can still hold an id that
  // was switched off, which would make every share too small.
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

/**
 * Defined outside the component, like the other question and the subscription below, so
 * useHostAnswer gets the same function on every render.
 */
const askForGroups = () => hostBridge.providerGroup.command({ action: 'list' })
const askForComputers = () => hostBridge.providerGroup.listComputers()
/** No computer tells what it lends from now on: the user comes back from switching it on there. */
function onComputersChanged(listener: () => void): () => void {
  // The listener is called whether the request succeeds or fails, so an unreachable host neither
  // leaves the caller waiting nor causes an unhandled rejection.
  const look = () => void hostBridge.providerGroup.listComputers(true).then(listener, listener)
  const stop = hostBridge.providerGroup.onChanged(listener)
  // Looks once straight away, then each time the window gets the focus, besides the change events
  // from the host.
  look()
  window.addEventListener('focus', look)
  // The cleanup must pass the same look function that was added; a new one would leave the old
  // listener on the window.
  return () => {
    stop()
    window.removeEventListener('focus', look)
  }
}

/**
 * Sends the complete group, not a difference. Callers therefore spread the present group and
 * replace one field, or the strategy, members or weights they leave out would be missing from what
 * is stored.
 */
const setGroup = (providerId: string, group: ProviderGroup) =>
  tellFailure(() => hostBridge.providerGroup.command({ action: 'set', providerId, group }))
