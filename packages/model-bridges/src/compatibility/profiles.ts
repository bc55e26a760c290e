import { isXaiAddress } from './xai/destination'

/** What one provider's endpoint needs. Model lists hold ids, or the beginning of ids with a "*" behind. */
export interface CompatibilityProfile {
  readonly id: string
  readonly baseUrl: string
  readonly authKind: string
  readonly reasoningEffortMap?: EffortMap
  readonly modelReasoningEffortMap?: Readonly<Record<string, EffortMap>>
  readonly reasoningEfforts?: readonly string[]
  readonly modelReasoningEfforts?: Readonly<Record<string, readonly string[]>>
  readonly noReasoningModels?: readonly string[]
  readonly thinkingToggleModels?: readonly string[]
  readonly thinkingBudgetModels?: readonly string[]
  readonly reasoningWireFormat?: 'gateway-object'
  readonly parallelToolCalls?: boolean
  readonly preserveReasoningContentModels?: readonly string[]
  readonly requiresReasoningPlaceholderModels?: readonly string[]
  readonly autoToolChoiceOnlyModels?: readonly string[]
}

type EffortMap = Readonly<Record<string, string>>

/** In an effort map: this effort is said by saying none. */
export const REASONING_EFFORT_OMIT_SENTINEL = '(omit)'

const KIMI_THINKING = ['kimi-k2-thinking*', 'kimi-k2.5*', 'kimi-k2.6*']
const MOONSHOT = {
  authKind: 'key',
  thinkingToggleModels: ['kimi-k2.5*', 'kimi-k2.6*'],
  preserveReasoningContentModels: KIMI_THINKING,
  autoToolChoiceOnlyModels: KIMI_THINKING,
} as const
const GLM = {
  authKind: 'key',
  thinkingToggleModels: ['glm-4.5*', 'glm-4.6*', 'glm-4.7*', 'glm-5*'],
  autoToolChoiceOnlyModels: ['glm-*'],
} as const
const QWEN = { authKind: 'key', thinkingBudgetModels: ['qwen3*', 'qwen-plus*', 'qwen-turbo*', 'qwen-flash*'] } as const

export const profiles: readonly CompatibilityProfile[] = [
  {
    id: 'xai',
    baseUrl: 'https://api.x.ai/v1',
    authKind: 'key',
    modelReasoningEfforts: { 'grok-3-mini*': ['low', 'high'] },
    noReasoningModels: ['grok-2*', 'grok-3', 'grok-3-fast*', 'grok-3-latest', 'grok-4', 'grok-4-0709', 'grok-code-*'],
  },
  {
    id: 'openai',
    baseUrl: 'https://api.openai.com/v1',
    authKind: 'key',
    reasoningEffortMap: { max: 'xhigh' },
    noReasoningModels: ['gpt-3.5*', 'gpt-4*', 'chatgpt-4o*'],
  },
  {
    id: 'deepseek',
    baseUrl: 'https://api.deepseek.com',
    authKind: 'key',
    reasoningEffortMap: { minimal: 'high', low: 'high', medium: 'high', high: 'high', xhigh: 'max', max: 'max' },
    noReasoningModels: ['deepseek-chat', 'deepseek-reasoner'],
    thinkingToggleModels: ['deepseek-v4*'],
    preserveReasoningContentModels: ['deepseek-v4*'],
  },
  { id: 'openrouter', baseUrl: 'https://openrouter.ai/api/v1', authKind: 'key', reasoningWireFormat: 'gateway-object' },
  { id: 'moonshot', baseUrl: 'https://api.moonshot.ai/v1', ...MOONSHOT },
  { id: 'moonshot-cn', baseUrl: 'https://api.moonshot.cn/v1', ...MOONSHOT },
  { id: 'zai', baseUrl: 'https://api.z.ai/api/paas/v4', ...GLM },
  { id: 'zai-coding', baseUrl: 'https://api.z.ai/api/coding/paas/v4', ...GLM },
  { id: 'bigmodel', baseUrl: 'https://open.bigmodel.cn/api/paas/v4', ...GLM },
  { id: 'bigmodel-coding', baseUrl: 'https://open.bigmodel.cn/api/coding/paas/v4', ...GLM },
  { id: 'dashscope', baseUrl: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1', ...QWEN },
  { id: 'dashscope-cn', baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1', ...QWEN },
]

export interface CompatibilityTarget {
  readonly upstreamBase: string
  readonly authMode: string
}

/** The profile of the endpoint; none when several fit and say different things. */
export function resolveProviderCompatibilityProfile(
  { upstreamBase, authMode }: CompatibilityTarget,
  table: readonly CompatibilityProfile[] = profiles,
): CompatibilityProfile | undefined {
  if (isXaiAddress(upstreamBase)) return table.find(({ id }) => id === 'xai')
  const serving = table.filter(({ baseUrl }) => servesBase(baseUrl, upstreamBase))
  const longest = Math.max(...serving.map(({ baseUrl }) => baseUrl.length))
  const closest = serving.filter(({ baseUrl }) => baseUrl.length === longest)
  const kind = authMode === 'api-key' ? 'key' : authMode
  const ofKind = closest.filter(({ authKind }) => authKind === kind)
  const candidates = ofKind.length ? ofKind : closest
  return new Set(candidates.map(policySignature)).size === 1 ? candidates[0] : undefined
}

function servesBase(baseUrl: string, upstreamBase: string): boolean {
  if (!URL.canParse(upstreamBase)) return false
  const [own, asked] = [new URL(baseUrl), new URL(upstreamBase)]
  const path = own.pathname.replace(/\/+$/, '')
  return own.origin === asked.origin && (asked.pathname === path || asked.pathname.startsWith(`${path}/`))
}

const policySignature = ({ id, baseUrl, authKind, ...policy }: CompatibilityProfile) =>
  JSON.stringify(Object.entries(policy).sort(([a], [b]) => (a < b ? -1 : 1)))

/** Gateways put the maker's name in front of a model's id. */
const bareId = (model: string) => (model.split('/').at(-1) ?? model).toLowerCase()

export function listsModel(patterns: readonly string[] | undefined, model: string): boolean {
  const id = bareId(model)
  return (
    patterns?.some((pattern) => (pattern.endsWith('*') ? id.startsWith(pattern.slice(0, -1)) : id === pattern)) === true
  )
}

export function forModel<T>(table: Readonly<Record<string, T>> | undefined, model: string): T | undefined {
  return Object.entries(table ?? {}).find(([pattern]) => listsModel([pattern], model))?.[1]
}
