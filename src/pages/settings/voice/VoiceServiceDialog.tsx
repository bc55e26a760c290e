/*
 * Lets the user pick a speech service and enter what it needs: a server address and model, a key,
 * or an app id with its token. The fields are drafts held here, and which of them are shown and
 * checked follows from the service picked. On saving, the drafts are made into one choice, the
 * host tries the connection with it, and only a good answer passes it on to choose. A refusal is
 * thrown as an error of its own kind, which is then turned back into words under the field
 * concerned.
 */
import type { VoiceFailureReason } from '@marnu/maker-shared/voice/recognition'
import {
  ASR_PROTOCOLS,
  type CustomAsr,
  isNamedServer,
  liteLlmRealtimeUrl,
  type VoiceInputSettings,
  type VoiceService,
  type VoiceServiceChoice,
  validateVoiceInputCustomAsrWebsocketUrl,
} from '@marnu/maker-shared/voice/services'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Field, TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { Select } from '../../ui/Select'
import { ServiceChoice } from './ServiceChoice'

/**
 * The fields that can bear a problem of their own. What belongs to none of them goes under
 * "other".
 */
type FieldName = 'address' | 'model' | 'appId' | 'key'

interface VoiceServiceDialogProps {
  readonly settings: VoiceInputSettings
  /** Whose place is given away or kept. */
  readonly current?: VoiceService
  /** Those that have a place already. */
  readonly taken: readonly VoiceService[]
  /**
   * Called only after the connection test has passed. If it rejects, saving fails with it.
   */
  readonly choose: (choice: VoiceServiceChoice) => Promise<void>
  readonly onClosed: () => void
}

/**
 * Where a key is to be had, as shown in the hint under the key field. Services without an entry
 * get an empty place.
 */
const KEYS_AT: Readonly<Partial<Record<VoiceService, string>>> = {
  elevenlabs: 'elevenlabs.io',
  openai: 'platform.openai.com',
  qwen: 'bailian.console.aliyun.com',
  'qwen-intl': 'modelstudio.console.alibabacloud.com',
  volcengine: 'console.volcengine.com',
}

/**
 * Stands in while a named server has no draft yet, so that the inputs have strings to show and a
 * first change has something to build on.
 */
const NO_SERVER: CustomAsr = { websocketUrl: '', model: '' }

/** Who is to listen. It counts only once the service has answered. */
export function VoiceServiceDialog({ settings, current, taken, choose, onClosed }: VoiceServiceDialogProps) {
  const t = useText()
  const offered = settings.offered.filter((one) => !taken.includes(one))
  // The place being changed starts with its own service. A new place starts with the first one
  // still free, or with a custom server if none is left.
  const [service, setService] = useState(current ?? offered[0] ?? 'custom-realtime-asr')
  // Drafts are kept by service, so an address typed for one server is still there after a look at
  // another. Nothing here touches the saved settings, which are needed below for comparison.
  const [servers, setServers] = useState(settings.servers)
  const [appId, setAppId] = useState('')
  const [key, setKey] = useState('')
  const [problems, setProblems] = useState<FormProblems<FieldName>>({})
  const isNamed = isNamedServer(service)
  const server = (isNamed && servers[service]) || NO_SERVER
  // Only the patched part of the current server's draft changes: a new model leaves its address
  // and protocol as they were.
  const change = (patch: Partial<CustomAsr>) => setServers({ ...servers, [service]: { ...server, ...patch } })
  // The address that is checked, tested and saved. The input goes on showing what was typed, since
  // for litellm the two can differ.
  const address = service === 'litellm' ? liteLlmRealtimeUrl(server.websocketUrl.trim()) : server.websocketUrl.trim()
  // Whether a stored key can serve again. For a named server it must also be the same origin as
  // the saved one: another path keeps the key, another host or port does not. There it only
  // decides the hint, as check returns before asking for a key.
  const hasKey =
    settings.withKey.includes(service) &&
    // The key of another server is of no use to this one.
    (!isNamed || isSameOrigin(address, settings.servers[service]?.websocketUrl))
  const scheme = service === 'litellm' ? 'https' : 'wss'
  const wantsAppId = service === 'volcengine'

  // An empty object means that nothing stands in the way of saving. Named servers need a valid
  // address and a model, but no key.
  const check = (): FormProblems<FieldName> => {
    const missing = t('voice.settings.missing')
    if (isNamed) {
      return {
        ...(validateVoiceInputCustomAsrWebsocketUrl(address)
          ? { address: t('voice.settings.addressWrong', { scheme }) }
          : {}),
        ...(server.model.trim() ? {} : { model: missing }),
      }
    }
    // With a stored key, leaving both fields empty keeps it. Once either is filled in, the pair is
    // taken as new and must be complete: an app id alone is answered with a missing key.
    if (service === 'marnu' || (hasKey && !key.trim() && !appId.trim())) return {}
    return {
      ...(key.trim() ? {} : { key: missing }),
      ...(wantsAppId && !appId.trim() ? { appId: missing } : {}),
    }
  }
  // Tests first and stores afterwards, so a choice that is refused never reaches choose. App id
  // 123 and token abc are sent as "123:abc".
  const save = async () => {
    // The two belong together, and are kept as one.
    const apiKey = wantsAppId && key.trim() ? `${appId.trim()}:${key.trim()}` : key.trim()
    // An empty key is left out rather than sent as an empty string. The server's protocol comes
    // along with the spread, while address and model are replaced by their trimmed forms.
    const choice: VoiceServiceChoice = {
      service,
      ...(apiKey ? { apiKey } : {}),
      ...(isNamed ? { customAsr: { ...server, websocketUrl: address, model: server.model.trim() } } : {}),
    }
    const answer = await hostBridge.voiceInput.testConnection(choice)
    // Thrown, not returned, because a rejected save is what leads to explain.
    if (!answer.ok) throw new RefusedChoice(answer.failure.reason, answer.failure.detail)
    await choose(choice)
  }
  // Puts words only to refusals from the connection test. Undefined marks any other failure, such
  // as a rejected choose, as not explained here.
  const explain = (failure: unknown): FormProblems<FieldName> | undefined => {
    if (!(failure instanceof RefusedChoice)) return undefined
    const { reason, detail = '' } = failure
    const words = t(`voice.settings.refusal.${reason}`, { detail })
    // A refused address belongs to the address field only where that field is shown. For the other
    // services it goes under "other", or nobody would see it.
    return { [reason === 'key' ? 'key' : reason === 'address' && isNamed ? 'address' : 'other']: words }
  }
  const keyHint = () => {
    if (hasKey) return t('voice.settings.keyStored')
    return isNamed ? t('voice.settings.keyOptional') : t('voice.settings.keyFrom', { place: KEYS_AT[service] ?? '' })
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
      <ServiceChoice
        value={service}
        offered={offered}
        onValueChange={(next) => {
          setService(next)
          // It is somebody else's.
          setKey('')
          // Problems belong to the fields of the service just left; a missing key would otherwise
          // still be marked under the new one.
          setProblems({})
        }}
      />
      {isNamed && (
        <>
          <TextField
            label={t('voice.settings.address')}
            hint={t(service === 'litellm' ? 'voice.settings.liteLlmHint' : 'voice.settings.addressHint')}
            error={problems.address}
            placeholder={`${scheme}://`}
            value={server.websocketUrl}
            onValueChange={(websocketUrl) => change({ websocketUrl })}
          />
          {service === 'custom-realtime-asr' && (
            <Field label={t('voice.settings.protocol')}>
              {(attributes) => (
                <Select
                  {...attributes}
                  value={server.protocol ?? ASR_PROTOCOLS[0]}
                  onValueChange={(protocol) => change({ protocol })}
                  options={ASR_PROTOCOLS.map((value) => ({ value, label: t(`voice.settings.protocols.${value}`) }))}
                />
              )}
            </Field>
          )}
          <TextField
            label={t('voice.settings.model')}
            error={problems.model}
            placeholder="gpt-4o-transcribe"
            value={server.model}
            onValueChange={(model) => change({ model })}
          />
        </>
      )}
      {wantsAppId && (
        <TextField label={t('voice.settings.appId')} error={problems.appId} value={appId} onValueChange={setAppId} />
      )}
      {service === 'marnu' ? (
        <p>{t('voice.settings.withAccount')}</p>
      ) : (
        <TextField
          label={t(wantsAppId ? 'voice.settings.accessToken' : 'voice.settings.key')}
          hint={keyHint()}
          error={problems.key}
          type="password"
          autoComplete="off"
          value={key}
          onValueChange={setKey}
        />
      )}
    </FormDialog>
  )
}

/**
 * Carries the reason and detail of a refusal from save to explain, and lets explain tell it from
 * any other error.
 */
class RefusedChoice extends Error {
  readonly reason
  readonly detail
  constructor(reason: VoiceFailureReason, detail: string | undefined) {
    super(reason)
    this.reason = reason
    this.detail = detail
  }
}

/**
 * Compares scheme, host and port. Both sides are tried with canParse first, since new URL throws
 * on what it cannot read; an address that cannot be parsed counts as a different server.
 */
const isSameOrigin = (address: string, other = ''): boolean =>
  URL.canParse(address.trim()) && URL.canParse(other) && new URL(address.trim()).origin === new URL(other).origin
