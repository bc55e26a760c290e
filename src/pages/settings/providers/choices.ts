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
  const builtin = providers.filter(
    ({ source, auth, connected }) => source === 'builtin' && auth.method === 'apiKey' && !connected,
  )
  const region = locale === 'zh-CN' ? 'cn' : 'global'
  const isElsewhere = (choice: Preset | Provider) =>
    'regionHint' in choice && choice.regionHint !== undefined && choice.regionHint !== region
  const placeOf = ({ rank = Number.MAX_SAFE_INTEGER }: ServiceFacts) => rank
  return {
    services: [...builtin, ...offered.filter((preset) => !isLocal(preset))]
      .sort((a, b) => placeOf(a) - placeOf(b) || Number(isElsewhere(a)) - Number(isElsewhere(b)))
      .map((choice) => ({ id: choice.id, name: 'runtimes' in choice ? presetName(choice, locale) : choice.name })),
    localServers: offered.filter(isLocal).map((preset) => ({ id: preset.id, name: presetName(preset, locale) })),
  }
}

export function presetName({ name, nameEn, nameZhTW }: ProviderPreset, locale: Locale): string {
  if (locale === 'zh-CN') return name
  return (locale === 'zh-TW' ? nameZhTW : nameEn) ?? name
}
