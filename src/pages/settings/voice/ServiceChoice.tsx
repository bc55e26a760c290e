/*
 * Shows the offered voice services as a radio group in the order given. The caller holds the
 * choice: picking one only reports it, and the mark moves when value changes.
 */
import type { VoiceService } from '@marnu/maker-shared/voice/services'
import { RadioGroup } from 'radix-ui'
import { useText } from '../../texts'
import styles from './ServiceChoice.module.css'

interface ServiceChoiceProps {
  readonly value: VoiceService
  /**
   * Radix reports a plain string. As the items are made from this list, it can be treated as a
   * VoiceService.
   */
  readonly offered: readonly VoiceService[]
  readonly onValueChange: (service: VoiceService) => void
}

/** All who can listen, in sight at once. */
export function ServiceChoice({ value, offered, onValueChange }: ServiceChoiceProps) {
  const t = useText()
  return (
    <RadioGroup.Root
      aria-label={t('voice.settings.service')}
      value={value}
      onValueChange={(next) => onValueChange(next as VoiceService)}
      className={styles.services}
    >
      {offered.map((service) => (
        <RadioGroup.Item key={service} value={service} className={styles.service}>
          {t(`voice.settings.names.${service}`)}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
