import type { VoiceFailureReason } from '@marnu/maker-shared/voice/recognition'
import {
  VOICE_SERVICES,
  type VoiceInputSettings,
  type VoiceServiceChoice,
  validateVoiceInputCustomAsrWebsocketUrl,
} from '@marnu/maker-shared/voice/services'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { SegmentedControl } from '../../ui/SegmentedControl'

type FieldName = 'address' | 'model' | 'key'

interface VoiceServiceDialogProps {
  readonly settings: VoiceInputSettings
  readonly choose: (choice: VoiceServiceChoice) => Promise<void>
  readonly onClosed: () => void
}

const KEYS_AT = { elevenlabs: 'elevenlabs.io', openai: 'platform.openai.com' } as const

/** Who is to listen. It counts only once the service has answered. */
export function VoiceServiceDialog({ settings, choose, onClosed }: VoiceServiceDialogProps) {
  const t = useText()
  const [service, setService] = useState(settings.service ?? VOICE_SERVICES[0])
  const [address, setAddress] = useState(settings.customAsr?.websocketUrl ?? '')
  const [model, setModel] = useState(settings.customAsr?.model ?? '')
  const [key, setKey] = useState('')
  const [problems, setProblems] = useState<FormProblems<FieldName>>({})
  const isOwn = service === 'custom-realtime-asr'
  // The key of another server is of no use to this one.
  const hasKey =
    settings.withKey.includes(service) && (!isOwn || isSameOrigin(address, settings.customAsr?.websocketUrl))

  const check = (): FormProblems<FieldName> => {
    const missing = t('voice.settings.missing')
    if (!isOwn) return key.trim() || hasKey ? {} : { key: missing }
    return {
      ...(validateVoiceInputCustomAsrWebsocketUrl(address) ? { address: t('voice.settings.addressWrong') } : {}),
      ...(model.trim() ? {} : { model: missing }),
    }
  }
  const save = async () => {
    const choice: VoiceServiceChoice = {
      service,
      ...(key.trim() ? { apiKey: key.trim() } : {}),
      ...(isOwn ? { customAsr: { websocketUrl: address.trim(), model: model.trim() } } : {}),
    }
    const answer = await hostBridge.voiceInput.testConnection(choice)
    if (!answer.ok) throw new RefusedChoice(answer.failure.reason, answer.failure.detail)
    await choose(choice)
  }
  const explain = (failure: unknown): FormProblems<FieldName> | undefined => {
    if (!(failure instanceof RefusedChoice)) return undefined
    const { reason, detail = '' } = failure
    const words = t(`voice.settings.refusal.${reason}`, { detail })
    return { [reason === 'key' ? 'key' : reason === 'address' && isOwn ? 'address' : 'other']: words }
  }
  return (
    <FormDialog
      title={t('voice.settings.service')}
      width={480}
      cancelText={t('voice.settings.cancel')}
      saveText={t('voice.settings.connect')}
      problems={problems}
      onProblems={setProblems}
      check={check}
      explain={explain}
      save={save}
      onClosed={onClosed}
    >
      <SegmentedControl
        aria-label={t('voice.settings.service')}
        value={service}
        onValueChange={setService}
        options={VOICE_SERVICES.map((value) => ({ value, label: t(`voice.settings.names.${value}`) }))}
      />
      {isOwn && (
        <>
          <TextField
            label={t('voice.settings.address')}
            hint={t('voice.settings.addressHint')}
            error={problems.address}
            placeholder="wss://"
            value={address}
            onValueChange={setAddress}
          />
          <TextField
            label={t('voice.settings.model')}
            error={problems.model}
            placeholder="gpt-4o-transcribe"
            value={model}
            onValueChange={setModel}
          />
        </>
      )}
      <TextField
        label={t('voice.settings.key')}
        hint={
          hasKey
            ? t('voice.settings.keyStored')
            : isOwn
              ? t('voice.settings.keyOptional')
              : t('voice.settings.keyFrom', { place: KEYS_AT[service] })
        }
        error={problems.key}
        type="password"
        autoComplete="off"
        value={key}
        onValueChange={setKey}
      />
    </FormDialog>
  )
}

class RefusedChoice extends Error {
  readonly reason
  readonly detail
  constructor(reason: VoiceFailureReason, detail: string | undefined) {
    super(reason)
    this.reason = reason
    this.detail = detail
  }
}

const isSameOrigin = (address: string, other = ''): boolean =>
  URL.canParse(address.trim()) && URL.canParse(other) && new URL(address.trim()).origin === new URL(other).origin
