import { type CatalogModel, type CatalogProvider, withoutContextMark } from '@marnu/maker-shared/modelCatalog'

/** Claude Code refuses to start without one. The route's own credential is set on the way out. */
const PLACEHOLDER = 'marnu'

const LARGE_CONTEXT = '[1m]'
const WITH_LARGE_CONTEXT = new Set([
  'deepseek/deepseek-v4-pro',
  'deepseek/deepseek-v4-flash',
  'z-ai/glm-5.2',
  'gpt-5.5',
  'gpt-5.4',
  'deepseek-v4-flash',
])

/** The model as Claude Code wants to be told it: the mark selects the variant with the large context window. */
export function legacyToSdkModelString(model: string): string {
  return WITH_LARGE_CONTEXT.has(model) || isLargeClaude(model) ? model + LARGE_CONTEXT : model
}

/** From 4.7 on every account has the large window. For earlier models Claude Code would ask for a right that few have. */
function isLargeClaude(model: string): boolean {
  const [, major, minor = '0'] = /^claude-[a-z]+-(\d+)(?:-(\d{1,2}))?(?:-\d{8})?$/.exec(model) ?? []
  return Number(major) > 4 || (major === '4' && Number(minor) >= 7)
}

/** What Claude Code calls its models by rank, each with the variable that says which one that is. */
const RANKS = {
  opus: 'ANTHROPIC_DEFAULT_OPUS_MODEL',
  sonnet: 'ANTHROPIC_DEFAULT_SONNET_MODEL',
  haiku: 'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  fable: 'ANTHROPIC_DEFAULT_FABLE_MODEL',
} as const

/** Also its subagents and its small tasks in the background go to models that the provider has. */
export function claudeCodeEnv(address: string, model: string, provider: CatalogProvider | undefined) {
  const ranks = Object.entries(RANKS).map(([rank, variable]) => {
    const fitting = model.includes(rank) ? model : offeredBy(provider).find(({ id }) => id.includes(rank))?.id
    return [variable, legacyToSdkModelString(fitting ?? model)]
  })
  return {
    ANTHROPIC_BASE_URL: address,
    ANTHROPIC_AUTH_TOKEN: PLACEHOLDER,
    ANTHROPIC_MODEL: legacyToSdkModelString(model),
    ...(Object.fromEntries(ranks) as Record<(typeof RANKS)[keyof typeof RANKS], string>),
  }
}

const offeredBy = (provider: CatalogProvider | undefined): readonly CatalogModel[] =>
  (provider?.models['claude-code'] ?? []).filter(({ disabled, status }) => !disabled && !status)

/** The definition of a subagent can name a model of Claude, which is nothing to a provider that has none of them. */
export function isForeignClaudeModel(model: string, provider: CatalogProvider): boolean {
  const isClaude = (id: string) => /(^|\/)claude-/.test(id)
  return Object.hasOwn(RANKS, model) || (isClaude(model) && !offeredBy(provider).some(({ id }) => isClaude(id)))
}

/** The plain ids of the models that a process was started with. */
export const claudeCodeModels = (env: Readonly<Record<string, string>>): string[] =>
  [env.ANTHROPIC_MODEL, ...Object.values(RANKS).map((name) => env[name])].flatMap((id) =>
    id ? withoutContextMark(id) : [],
  )
