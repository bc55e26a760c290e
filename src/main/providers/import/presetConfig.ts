import type { CustomProviderModel, CustomProviderRuntime } from '@marnu/maker-shared/channels/providers'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { presetRuntimesForCatalog } from '@marnu/model-providers/presets'
import { invalid } from './importFields'

/** The provider that a preset amounts to. One whose address the user has to complete can't come from a link. */
export function presetConfig(presets: readonly ProviderPreset[], presetId: unknown, id: unknown) {
  const preset = presets.find((one) => one.id === presetId)
  if (!preset || (preset.auth?.method ?? 'apiKey') !== 'apiKey') return invalid('unsupported API-key preset')
  return configOfPreset(preset, id)
}

export function configOfPreset(preset: ProviderPreset, id: unknown = preset.id) {
  const runtimes = Object.entries(presetRuntimesForCatalog(preset)).flatMap(([agent, runtime]) => {
    const { baseUrl, wireProtocol, requestPath, modelsUrl, piCatalogProviderId, models = [] } = runtime
    if (baseUrl.includes('{')) return []
    const made: CustomProviderRuntime = {
      baseUrl,
      catalogPresetId: preset.id,
      ...(wireProtocol ? { wireProtocol } : {}),
      ...(requestPath ? { requestPath } : {}),
      ...(modelsUrl ? { modelsUrl } : {}),
      ...(piCatalogProviderId ? { piCatalogProviderId } : {}),
      // How the preset's own models are reached stays the preset's affair.
      models: models.map(({ api: _, piApi: _pi, route: _route, ...model }) => model as CustomProviderModel),
    }
    return [[agent, made] as const]
  })
  if (!runtimes.length) invalid('preset has no supported runtimes')
  return { id, name: preset.name, runtimes: Object.fromEntries(runtimes) }
}
