/*
 * Tries out a provider's settings for one agent before they are saved. The forms are laid over the
 * stored configuration, the host probes the result, and its answer becomes a line of text for the
 * user. What is missing or unknown is left out of the request rather than sent empty.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { suggestedModels } from '@marnu/model-providers/suggestedModels'
import { hostBridge } from '../../host'
import type { Translate } from '../../texts'
import { problemText } from './problems'
import { applyRuntimeForms, type RuntimeForms, typedKeys } from './runtimeForms'
import type { TestResult } from './TestButton'

/** Sends a short message the way that the agent will once the form is saved. */
export async function testRuntime(
  t: Translate,
  config: CustomProviderConfig,
  forms: RuntimeForms,
  agent: AgentKind,
): Promise<TestResult> {
  const runtime = applyRuntimeForms(config, forms).runtimes[agent]
  if (!runtime) return { ok: false, text: problemText(t, { code: 'ADDRESS_MISSING' }) }
  const { baseUrl, wireProtocol, requestPath, modelsUrl, headers, headersState, models } = runtime
  const apiKey = typedKeys(forms)[agent]
  const modelId = suggestedModels(models)[0]?.id
  const originOf = (address = '') => parseProviderUrl(address)?.origin
  // Only the origin counts, that is scheme, host and port. A new path on the same server still
  // lets the host find the stored provider by its id; a new host or port doesn't.
  const isMoved = originOf(baseUrl) !== originOf(config.runtimes[agent]?.baseUrl)
  const result = await hostBridge.maker.probeProvider({
    // The stored key stays with the server that it was entered for.
    ...(isMoved ? {} : { providerId: config.id }),
    agent,
    baseUrl,
    ...(wireProtocol ? { wireProtocol } : {}),
    ...(requestPath ? { requestPath } : {}),
    ...(modelsUrl ? { modelsUrl } : {}),
    ...(headers && headersState !== 'unknown' ? { headers } : {}),
    ...(apiKey ? { apiKey } : {}),
    ...(modelId ? { modelId } : {}),
  })
  if (result.ok) return { ok: true, text: t('settings.providers.connection.works', { ms: result.latencyMs }) }
  // After a move, neither the stored provider's id nor a typed key went along, so a refused login
  // is reported as a missing key, not a wrong one.
  const code = result.code === 'AUTH_INVALID' && isMoved && !apiKey ? 'KEY_MISSING' : result.code
  return { ok: false, text: problemText(t, { code, address: baseUrl, ...(modelId ? { modelId } : {}) }) }
}
