import type { ProviderView } from '@marnu/maker-shared/channels'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import type { Locale } from '@marnu/maker-shared/texts'
import type { ServiceFacts } from '@marnu/model-providers/presets'

/** Any address that speaks one of the known protocols. */
export const ANY_ADDRESS = 'address'

/** One line of the page on which a provider is chosen. */
interface ServiceChoice {
  readonly id: string
  readonly name: string
}

/** The host tells a little more of both than how they are reached. */
export type Preset = ProviderPreset & ServiceFacts
type Provider = ProviderView & ServiceFacts

export interface ServiceChoices {
  /** Where the user signs in and the app keeps the login. */
  readonly logins: readonly ServiceChoice[]
  readonly services: readonly ServiceChoice[]
  readonly localServers: readonly ServiceChoice[]
}

const anyAddressPresets = ['openai-compatible', 'anthropic-compatible']

/** Those with a rank first, then those of the user's region. Built-in providers that want a key stand among them. */
export function serviceChoices(
  presets: readonly Preset[],
  providers: readonly Provider[],
  locale: Locale,
): ServiceChoices {
  const offered = presets.filter(({ id }) => !anyAddressPresets.includes(id))
  const isLocal = ({ auth }: ProviderPreset) => auth?.method === 'none'
  const isLogin = ({ auth }: ProviderPreset) => auth?.method === 'oauth'
  const isThere = ({ id }: Preset) => providers.some((provider) => provider.id === id)
  const toChoice = (preset: Preset) => ({ id: preset.id, name: presetName(preset, locale) })
  const builtin = providers.filter(
    ({ source, auth, connected }) => source === 'builtin' && auth.method === 'apiKey' && !connected,
  )
  const region = locale === 'zh-CN' ? 'cn' : 'global'
  const isElsewhere = (choice: Preset | Provider) =>
    'regionHint' in choice && choice.regionHint !== undefined && choice.regionHint !== region
  const placeOf = ({ rank = Number.MAX_SAFE_INTEGER }: ServiceFacts) => rank
  return {
    logins: [
      ...providers.filter(({ auth, hasLogin, connected }) => auth.method === 'oauth' && hasLogin && !connected),
      ...offered.filter((preset) => isLogin(preset) && !isThere(preset)).map(toChoice),
    ],
    services: [...builtin, ...offered.filter((preset) => !isLocal(preset) && !isLogin(preset))]
      .sort((a, b) => placeOf(a) - placeOf(b) || Number(isElsewhere(a)) - Number(isElsewhere(b)))
      .map((choice) => ('runtimes' in choice ? toChoice(choice) : choice)),
    localServers: offered.filter(isLocal).map(toChoice),
  }
}

export function presetName({ name, nameEn, nameZhTW }: ProviderPreset, locale: Locale): string {
  if (locale === 'zh-CN') return name
  return (locale === 'zh-TW' ? nameZhTW : nameEn) ?? name
}
