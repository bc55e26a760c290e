/*
 * Shows the time spoken and the price per hour of the chosen service, and lets the user reset the
 * one and set the other. The usage comes from the host through useSettingsGroup, and the promise
 * of a reset or a new price is handed to accept. The summary is put together from the duration,
 * the session count and the cost, if there is one. The price is typed into a local draft that
 * reaches the host only when the field loses focus.
 */
import type { VoiceService } from '@marnu/maker-shared/voice/services'
import { costOfVoice, type VoiceUsage } from '@marnu/maker-shared/voice/usage'
import { useState } from 'react'
import { formatEstimates } from '../../common/money'
import { hostBridge } from '../../host'
import { currentLocale, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextInput } from '../../ui/Field'
import { SettingRow } from '../../ui/SettingRow'
import { useSettingsGroup } from '../useSettingsGroup'
import styles from './voice.module.css'

const { voiceUsage } = hostBridge

/** How long the user has spoken and, where the price is known, what that has cost. */
export function UsageRows({ service }: { readonly service: VoiceService | null }) {
  const t = useText()
  const { settings: usage, accept } = useSettingsGroup({ get: voiceUsage.read })
  if (!usage) return null
  // No service, no stored price and a price of 0 all come out as 0, which PriceInput shows as an
  // empty field.
  const price = (service && usage.pricePerHour[service]) || 0
  return (
    <>
      <SettingRow label={t('voice.settings.spoken')} hint={describeUsage(t, usage)}>
        {(label) =>
          usage.sessionCount > 0 && (
            <Button aria-describedby={label} onClick={() => void accept(voiceUsage.reset())}>
              {t('voice.settings.countAnew')}
            </Button>
          )
        }
      </SettingRow>
      {service && (
        <SettingRow label={t('voice.settings.price')} hint={t('voice.settings.priceHint')}>
          {(label) => (
            <PriceInput
              key={`${service} ${price}`}
              label={label}
              price={price}
              onChange={(perHour) => void accept(voiceUsage.setPrice(service, perHour))}
            />
          )}
        </SettingRow>
      )}
    </>
  )
}

function describeUsage(t: Translate, usage: VoiceUsage): string {
  const { totalAudioMs, sessionCount } = usage
  if (!sessionCount) return t('voice.settings.notSpoken')
  const cost = costOfVoice(usage)
  // Without a cost the list is empty, and an empty amount is dropped below, so no separator is
  // left hanging at the end.
  const amount = formatEstimates(cost ? [{ amount: cost, currency: 'USD' }] : [])
  return [t('voice.settings.spokenFor', { time: durationLabel(totalAudioMs), count: sessionCount }), amount]
    .filter(Boolean)
    .join(' · ')
}

function durationLabel(ms: number): string {
  const minutes = ms / 60_000
  // 45,000 ms gives 45 seconds, 5,400,000 ms stays at 90 minutes, and 6,000,000 ms is 100 minutes
  // and so turns into hours, shown as 1.7.
  const [value, unit] =
    minutes < 1 ? [ms / 1000, 'second'] : minutes < 100 ? [minutes, 'minute'] : [minutes / 60, 'hour']
  const maximumFractionDigits = value < 10 && unit !== 'second' ? 1 : 0
  return new Intl.NumberFormat(currentLocale(), {
    ...{ style: 'unit', unit, unitDisplay: 'long', maximumFractionDigits },
  }).format(value)
}

interface PriceInputProps {
  readonly label: string
  readonly price: number
  /**
   * Null takes the price away; 0 is never passed.
   */
  readonly onChange: (perHour: number | null) => void
}

function PriceInput({ label, price, onChange }: PriceInputProps) {
  // The price is read only on mounting. The key given by UsageRows holds service and price, so a
  // change of either mounts a new field with a new draft.
  const [text, setText] = useState(price ? String(price) : '')
  const finish = () => {
    // A decimal comma is understood: "0,36" becomes 0.36. An emptied field becomes 0, which clears
    // a price that was set and does nothing where there was none.
    const value = Number(text.trim().replace(',', '.'))
    const isPrice = Number.isFinite(value) && value >= 0 && value <= 1000
    // What is no number from 0 to 1000 puts the last price back without a word to the host.
    if (!isPrice) setText(price ? String(price) : '')
    else if (value !== price) onChange(value || null)
  }
  return (
    <TextInput
      aria-labelledby={label}
      className={styles.price}
      inputMode="decimal"
      placeholder="$"
      maxLength={10}
      value={text}
      onValueChange={setText}
      onBlur={finish}
      onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
    />
  )
}
