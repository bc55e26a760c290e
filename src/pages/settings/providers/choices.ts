import type { ProviderView } from '@marnu/maker-shared/channels'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import type { Locale } from '@marnu/maker-shared/texts'

/** Any address that speaks one of the known protocols. */
export const ANY_ADDRESS = 'address'

/** One line of the page on which a provider is chosen. */
interface ServiceChoice {
  readonly id: string
  readonly name: string
}

export interface ServiceChoices {
  readonly services: readonly ServiceChoice[]
  readonly localServers: readonly ServiceChoice[]
}

const official = ['anthropic-api', 'openai-api', 'google', 'xai-api', 'openrouter']
const anyAddressPresets = ['openai-compatible', 'anthropic-compatible']

/** The official services first, then those of the user's region. Built-in providers that want a key stand among them. */
export function serviceChoices(
  presets: readonly ProviderPreset[],
  providers: readonly ProviderView[],
  locale: Locale,
): ServiceChoices {
  const offered = presets.filter(({ id }) => !anyAddressPresets.includes(id))
  const isLocal = ({ auth }: ProviderPreset) => auth?.method === 'none'
  const builtin = providers.filter(
    ({ source, auth, connected }) => source === 'builtin' && auth.method === 'apiKey' && !connected,
  )
  const region = locale === 'zh-CN' ? 'cn' : 'global'
  const rank = ({ id, regionHint }: { readonly id: string; readonly regionHint?: string }) => {
    const place = official.indexOf(id)
    return place >= 0 ? place : official.length + (regionHint && regionHint !== region ? 1 : 0)
  }
  return {
    services: [...builtin, ...offered.filter((preset) => !isLocal(preset))]
      .sort((a, b) => rank(a) - rank(b))
      .map((choice) => ({ id: choice.id, name: 'runtimes' in choice ? presetName(choice, locale) : choice.name })),
    localServers: offered.filter(isLocal).map((preset) => ({ id: preset.id, name: presetName(preset, locale) })),
  }
}

export function presetName({ name, nameEn, nameZhTW }: ProviderPreset, locale: Locale): string {
  if (locale === 'zh-CN') return name
  return (locale === 'zh-TW' ? nameZhTW : nameEn) ?? name
}

/** Where a service hands out its keys. */
export const KEY_PAGES: Readonly<Record<string, string>> = {
  'anthropic-api': 'https://console.anthropic.com/settings/keys',
  'openai-api': 'https://platform.openai.com/api-keys',
  google: 'https://aistudio.google.com/apikey',
  'xai-api': 'https://console.x.ai',
  openrouter: 'https://openrouter.ai/keys',
  deepseek: 'https://platform.deepseek.com/api_keys',
  mistral: 'https://console.mistral.ai/api-keys',
  groq: 'https://console.groq.com/keys',
  cerebras: 'https://cloud.cerebras.ai',
  moonshot: 'https://platform.moonshot.ai/console/api-keys',
  'moonshot-cn': 'https://platform.moonshot.cn/console/api-keys',
  'zhipu-cn': 'https://open.bigmodel.cn/usercenter/apikeys',
}
