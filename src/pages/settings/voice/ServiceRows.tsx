/*
 * Lists the chain of voice services, one row each, and lets the user add, replace, test, reorder
 * and remove them. The settings belong to the caller: every change asks the host for new settings
 * and passes the answer through accept, after which the chain is worked out again and the rows
 * follow. Adding and replacing share one dialog and go through connect, while moving and removing
 * send the host a complete new order. A row itself keeps only whether its dialog is open and how
 * its last test went.
 */
import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import {
  isNamedServer,
  resolveProviderChain,
  type VoiceInputSettings,
  type VoiceService,
} from '@marnu/maker-shared/voice/services'
import { useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { SettingRow } from '../../ui/SettingRow'
import { VoiceServiceDialog } from './VoiceServiceDialog'

const { voiceInput } = hostBridge

interface ServiceRowsProps {
  readonly settings: VoiceInputSettings
  readonly accept: (answer: Promise<VoiceInputSettings>) => Promise<boolean>
}

/** Who listens, and below him those who stand in, in the order in which they are asked. */
export function ServiceRows({ settings, accept }: ServiceRowsProps) {
  const t = useText()
  const chain = resolveProviderChain(settings.service, settings.standIns)
  const [isAdding, setAdding] = useState(false)
  // Takes the focus when a row is removed, since the button pressed there goes with it. It is null
  // while every offered service is in the chain, as the adding row isn't drawn then.
  const addButton = useRef<HTMLButtonElement>(null)
  /** Who has just been connected has answered. */
  const [connected, setConnected] = useState<VoiceService>()
  // The answer is awaited before accept sees it, so a refusal rejects to the dialog that asked,
  // and the service isn't marked as connected.
  const connect = async (answer: Promise<VoiceInputSettings>, service: VoiceService) => {
    await accept(Promise.resolve(await answer))
    // The mark is part of the row's key. When it turns from false to true the row is mounted anew,
    // and its result starts out as working without a separate test.
    setConnected(service)
  }
  return (
    <>
      {chain.map((service, place) => (
        <ServiceRow
          key={`${service} ${connected === service}`}
          {...{ service, settings, chain, place, accept, connect }}
          hasAnswered={connected === service}
          onRemoved={() => addButton.current?.focus()}
        />
      ))}
      {chain.length < settings.offered.length && (
        <SettingRow
          label={t(chain.length ? 'voice.settings.another' : 'voice.settings.service')}
          hint={t(chain.length ? 'voice.settings.anotherHint' : 'voice.settings.none')}
        >
          {(label) => (
            <>
              <Button ref={addButton} aria-describedby={label} onClick={() => setAdding(true)}>
                {t(chain.length ? 'voice.settings.add' : 'voice.settings.setUp')}
              </Button>
              {isAdding && (
                <VoiceServiceDialog
                  settings={settings}
                  taken={chain}
                  choose={(choice) => connect(voiceInput.chooseService(choice), choice.service)}
                  onClosed={() => setAdding(false)}
                />
              )}
            </>
          )}
        </SettingRow>
      )}
    </>
  )
}

interface ServiceRowProps extends ServiceRowsProps {
  readonly service: VoiceService
  readonly chain: readonly VoiceService[]
  /**
   * 0 for the service that listens, 1 and up for those that stand in.
   */
  readonly place: number
  readonly hasAnswered: boolean
  readonly connect: (answer: Promise<VoiceInputSettings>, service: VoiceService) => Promise<void>
  readonly onRemoved: () => void
}

function ServiceRow(props: ServiceRowProps) {
  const { service, settings, chain, place, hasAnswered, accept, connect, onRemoved } = props
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  const [isTesting, setTesting] = useState(false)
  const explain = ({ reason, detail = '' }: VoiceFailure) => t(`voice.settings.refusal.${reason}`, { detail })
  // The host's last known refusal of this service, if there is one.
  const refusal = settings.refusals[service]
  // Undefined means nothing is known, an empty object that it works, and a failure is shown as the
  // error. A refusal wins over a fresh connection. Being an initial value, it is read only when
  // the row is mounted; later refusals in the settings don't change it.
  const [result, setResult] = useState<{ readonly failure?: string } | undefined>(
    refusal ? { failure: explain(refusal) } : hasAnswered ? {} : undefined,
  )
  const test = async () => {
    setTesting(true)
    // The old result goes first, so that it isn't taken for the outcome of the running test.
    setResult(undefined)
    try {
      // It can fail in two ways: the host answers with a reason, which has its own text, or the
      // call itself rejects and is described in general words.
      const answer = await voiceInput.testConnection({ service })
      setResult(answer.ok ? {} : { failure: explain(answer.failure) })
    } catch (failure) {
      setResult({ failure: describeFailure(failure) })
    }
    setTesting(false)
  }
  // In a chain of a, b, c the row of c has a and b here. Asking c earlier inserts it at 2 - 1 = 1,
  // which gives a, c, b; removing c sends a, b.
  const others = chain.filter((one) => one !== service)
  const arrange = (order: readonly VoiceService[]) => accept(voiceInput.arrangeServices(order))
  const server = isNamedServer(service) ? settings.servers[service] : undefined
  // It may lie in a key store that was locked or replaced since.
  const lacksKey = service !== 'marnu' && !isNamedServer(service) && !settings.withKey.includes(service)
  const name = t(`voice.settings.names.${service}`)
  // The service 'marnu' goes without a question; any other is removed only after a confirmation.
  const remove = async () => {
    const isSure =
      service === 'marnu' ||
      (await confirm({
        title: t('voice.settings.removeQuestion', { name }),
        description: t('voice.settings.removeText'),
        confirmText: t('voice.settings.remove'),
        destructive: true,
      }))
    // Accept gives false when the host refuses, and then the row stays and keeps the focus.
    if (isSure && (await arrange(others))) onRemoved()
  }
  // The first in the chain says where the sound goes: for a named server with an address its host,
  // otherwise the service's name.
  const words = place
    ? t('voice.settings.standsIn')
    : t('voice.settings.goesTo', { place: server ? new URL(server.websocketUrl).host : name })
  return (
    <SettingRow
      label={place ? name : t('voice.settings.service')}
      hint={<span role="status">{result && !result.failure ? t('voice.settings.works') : words}</span>}
      error={result?.failure ?? (lacksKey ? t('voice.settings.keyGone') : undefined)}
      actions={
        <>
          {place > 0 && (
            <Button
              variant="quiet"
              // After the first click another service stands here.
              onClick={({ detail }) => detail < 2 && void arrange(others.toSpliced(place - 1, 0, service))}
            >
              {t('voice.settings.askEarlier')}
            </Button>
          )}
          <Button variant="quiet" onClick={() => void remove()}>
            {t('voice.settings.remove')}
          </Button>
        </>
      }
    >
      {(label) => (
        <>
          <Button aria-describedby={label} busy={isTesting} onClick={() => void test()}>
            {t('voice.settings.test')}
          </Button>
          <Button aria-describedby={label} onClick={() => setOpen(true)}>
            {t('voice.settings.change')}
          </Button>
          {isOpen && (
            <VoiceServiceDialog
              settings={settings}
              current={service}
              taken={others}
              choose={(choice) => connect(voiceInput.chooseService(choice, service), choice.service)}
              onClosed={() => setOpen(false)}
            />
          )}
        </>
      )}
    </SettingRow>
  )
}
