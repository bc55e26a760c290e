/*
 * Picks the screen that connects the chosen id. The checks run from the most specific to the most
 * general, and the first that fits wins: a login kept by an agent, a free address, a local
 * runtime, a login at the service, and last the form for a key. The first two need no presets and
 * show at once, while the rest wait for them. Two switches let the user leave a suggested screen
 * for the form: one for a runtime that is elsewhere, one for using a key instead of a login.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { LOCAL_RUNTIMES } from '@marnu/maker-shared/channels/localModels'
import { serviceFacts } from '@marnu/model-providers/presets'
import { useState } from 'react'
import { LOCAL_LOGINS } from '../../common/localLogins'
import { addressesOf } from '../../common/ProviderLogo'
import { currentLocale, useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import { ConnectForm } from './ConnectForm'
import { ANY_ADDRESS, presetName } from './choices'
import { LocalLoginSteps } from './LocalLoginSteps'
import { ConnectLocalRuntime } from './localModels/ConnectLocalRuntime'
import type { ConnectTarget } from './providerConnection'
import { ServiceLogin } from './ServiceLogin'
import { usePresets } from './usePresets'
import { useEscapeToParent } from './useProviderPlace'

export interface ConnectProviderProps {
  readonly choice: string
  readonly providers: readonly ProviderView[]
  readonly onBack: () => void
  readonly onConnected: (provider: { readonly id: string; readonly name: string }) => void
}

/** Leads to a connected provider: by a login that an agent keeps, or by a key or an address. */
export function ConnectProvider(props: ConnectProviderProps) {
  const { choice, providers, onBack } = props
  const t = useText()
  const presets = usePresets()
  const [isElsewhere, setElsewhere] = useState(false)
  const [wantsKey, setWantsKey] = useState(false)
  // Hooks have to run on every render, so this one stands before the early returns.
  useEscapeToParent(onBack)

  const login = LOCAL_LOGINS.find(({ providerId }) => providerId === choice)
  if (login) return <LocalLoginSteps login={login} {...props} />
  if (choice === ANY_ADDRESS) {
    return <ConnectForm target={{ kind: 'address' }} name={t('settings.providers.choose.address')} {...props} />
  }
  if (!presets) return <Spinner label={t('settings.providers.loading')} />
  const preset = presets.find(({ id }) => id === choice)
  // Only a provider that takes an API key can be served by the form without a preset.
  const builtin = providers.find(({ id, auth }) => id === choice && auth.method === 'apiKey')
  const runtime = LOCAL_RUNTIMES.find((kind) => kind === choice)
  // A runtime also needs its preset. After onElsewhere the same choice falls through to the checks
  // below.
  if (runtime && preset && !isElsewhere) {
    const name = presetName(preset, currentLocale())
    return (
      <ConnectLocalRuntime
        kind={runtime}
        preset={preset}
        name={name}
        onElsewhere={() => setElsewhere(true)}
        {...props}
      />
    )
  }
  const service = preset ?? providers.find(({ id }) => id === choice)
  // The empty object lets an unknown choice pass here; it ends at the text for unknown providers.
  const { keyPage, hasLogin } = serviceFacts(service ?? {})
  // A preset with oauth leads to the login even if a key was asked for, so onUseKey isn't offered
  // for it. Where a login is just one of the ways, wantsKey leads on to the form.
  if (service && (preset?.auth?.method === 'oauth' || (hasLogin && !wantsKey))) {
    return (
      <ServiceLogin
        name={preset ? presetName(preset, currentLocale()) : service.name}
        addresses={addressesOf(service)}
        onUseKey={preset && preset.auth?.method !== 'oauth' ? () => setWantsKey(true) : undefined}
        {...props}
      />
    )
  }
  // The preset wins over the built-in provider of the same id. Its name is replaced by the one for
  // the current language, so the target and the title agree.
  const target: Exclude<ConnectTarget, { kind: 'address' }> | undefined = preset
    ? { kind: 'preset', preset: { ...preset, name: presetName(preset, currentLocale()) } }
    : builtin && { kind: 'builtin', provider: builtin }
  if (!target) return <p>{t('settings.providers.unknown')}</p>
  return (
    <ConnectForm
      target={target}
      keyPage={keyPage}
      name={target.kind === 'preset' ? target.preset.name : target.provider.name}
      {...props}
    />
  )
}
