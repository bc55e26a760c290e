/*
 * Finds the logo kind of a provider, by its id if that is a known one and otherwise by the hosts
 * its routes lead to. The kinds found are gathered in a set, and only a single distinct kind gives
 * an answer.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { parseUrl } from './addresses'

const KIND_BY_ID: Readonly<Record<string, string>> = {
  anthropic: 'anthropic',
  openai: 'openai',
  xai: 'xai',
  google: 'google',
}

const VERTEX = 'aiplatform.googleapis.com'
const AZURE = 'openai.azure.com'

const KIND_BY_HOST: Readonly<Record<string, string>> = {
  'anthropic.com': 'anthropic',
  'openai.com': 'openai',
  'chatgpt.com': 'openai',
  'x.ai': 'xai',
  'generativelanguage.googleapis.com': 'google',
  [VERTEX]: 'vertex',
  [AZURE]: 'azure',
  'openrouter.ai': 'openrouter',
  'deepseek.com': 'deepseek',
  'mistral.ai': 'mistral',
  'aliyuncs.com': 'qwen',
  'moonshot.cn': 'moonshot',
  'moonshot.ai': 'moonshot',
  'bigmodel.cn': 'zhipu',
  'z.ai': 'zhipu',
  'minimax.io': 'minimax',
  'minimaxi.com': 'minimax',
  'groq.com': 'groq',
  'cerebras.ai': 'cerebras',
}

/**
 * The dot keeps whole labels apart: "api.openai.com" belongs to "openai.com", "notopenai.com" does
 * not.
 */
export function hostMatches(host: string, family: string): boolean {
  if (host === family || host.endsWith(`.${family}`)) return true
  // Regional hosts join the region with a hyphen, as in "us-central1-aiplatform.googleapis.com",
  // which the dot test misses.
  if (family === VERTEX) return host.endsWith(`-${VERTEX}`) || /^aiplatform\.[a-z]+\.rep\.googleapis\.com$/.test(host)
  return family === AZURE && host.endsWith('.cognitiveservices.azure.com')
}

/** Whose sign stands for a provider; null when its routes lead to different ones. */
export function resolveProviderLogoKind(
  providerId: string,
  routing: Readonly<Partial<Record<AgentKind, { readonly upstream?: string }>>>,
): string | null {
  // Object.hasOwn keeps an id such as "constructor" from finding an inherited member.
  if (Object.hasOwn(KIND_BY_ID, providerId)) return KIND_BY_ID[providerId] ?? null
  const kinds = new Set(
    Object.values(routing).flatMap(({ upstream = '' }) => {
      const host = parseUrl(upstream.replace(/\{\w+\}/g, 'placeholder'))?.hostname ?? ''
      return Object.entries(KIND_BY_HOST).flatMap(([family, kind]) => (hostMatches(host, family) ? [kind] : []))
    }),
  )
  const [kind = null] = kinds
  // A host of no known family adds nothing, so one known and one unknown route still give the
  // known kind.
  return kinds.size === 1 ? kind : null
}
