import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { withoutContextMark } from './routes/providerRouting'

/** Claude Code refuses to start without one. The route's own credential is set on the way out. */
const PLACEHOLDER = 'marnu'

const LARGE_CONTEXT = '[1m]'
const WITH_LARGE_CONTEXT = new Set([
  'deepseek/deepseek-v4-pro',
  'deepseek/deepseek-v4-flash',
  'z-ai/glm-5.2',
  'claude-opus-5',
  'claude-fable-5',
  'claude-sonnet-5',
  'claude-sonnet-4-6',
  'gpt-5.5',
  'gpt-5.4',
  'deepseek-v4-flash',
])

/** The model as Claude Code wants to be told it: the mark selects the variant with the large context window. */
export function legacyToSdkModelString(model: string): string {
  if (model.endsWith(LARGE_CONTEXT)) return model
  if (WITH_LARGE_CONTEXT.has(model)) return model + LARGE_CONTEXT
  if (model.includes('/')) return model
  const opus = /opus-4-[678]/.exec(model)?.[0]
  if (opus) return `claude-${opus}${LARGE_CONTEXT}`
  return model.includes('sonnet') ? model + LARGE_CONTEXT : model
}

/** What Claude Code calls its models by rank, each with the variable that says which one that is. */
const RANKS = {
  opus: 'ANTHROPIC_DEFAULT_OPUS_MODEL',
  sonnet: 'ANTHROPIC_DEFAULT_SONNET_MODEL',
  haiku: 'ANTHROPIC_DEFAULT_HAIKU_MODEL',
} as const

/** Also its subagents and its small tasks in the background go to models that the provider has. */
export function claudeCodeEnv(address: string, model: string, provider: CatalogProvider | undefined) {
  const offered = (provider?.models['claude-code'] ?? []).filter(({ disabled, status }) => !disabled && !status)
  const ranks = Object.entries(RANKS).map(([rank, variable]) => {
    const fitting = model.includes(rank) ? model : offered.find(({ id }) => id.includes(rank))?.id
    return [variable, legacyToSdkModelString(fitting ?? model)]
  })
  return {
    ANTHROPIC_BASE_URL: address,
    ANTHROPIC_AUTH_TOKEN: PLACEHOLDER,
    ANTHROPIC_MODEL: legacyToSdkModelString(model),
    ...(Object.fromEntries(ranks) as Record<(typeof RANKS)[keyof typeof RANKS], string>),
  }
}

/** The plain ids of the models that a process was started with. */
export const claudeCodeModels = (env: Readonly<Record<string, string>>): string[] =>
  [env.ANTHROPIC_MODEL, ...Object.values(RANKS).map((name) => env[name])].flatMap((id) =>
    id ? withoutContextMark(id) : [],
  )
