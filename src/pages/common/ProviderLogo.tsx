import type { ProviderView } from '@marnu/maker-shared/channels'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { hostMatches, parseUrl } from '@marnu/model-providers/addresses'
import logos from '../../../resources/models/logos.json'

type LogoKind = keyof typeof logos.paths

/** Below which domains each service answers. */
const DOMAINS: readonly (readonly [domain: string, kind: LogoKind])[] = [
  ['anthropic.com', 'anthropic'],
  ['openai.com', 'openai'],
  ['chatgpt.com', 'openai'],
  ['x.ai', 'xai'],
  ['generativelanguage.googleapis.com', 'gemini'],
  ['aiplatform.googleapis.com', 'gemini'],
  ['openai.azure.com', 'azure'],
  ['cognitiveservices.azure.com', 'azure'],
  ['openrouter.ai', 'openrouter'],
  ['deepseek.com', 'deepseek'],
  ['mistral.ai', 'mistral'],
  ['aliyuncs.com', 'qwen'],
  ['qwen.ai', 'qwen'],
  ['moonshot.ai', 'moonshot'],
  ['moonshot.cn', 'moonshot'],
  ['z.ai', 'zai'],
  ['bigmodel.cn', 'zai'],
  ['minimax.io', 'minimax'],
  ['minimaxi.com', 'minimax'],
  ['groq.com', 'groq'],
  ['cerebras.ai', 'cerebras'],
  ['ai-gateway.vercel.sh', 'vercel'],
]

export const addressesOf = (service: Pick<ProviderView, 'routing'> | Pick<ProviderPreset, 'runtimes'>) =>
  'runtimes' in service
    ? Object.values(service.runtimes).map(({ baseUrl }) => baseUrl)
    : Object.values(service.routing).map(({ upstream }) => upstream)

/** Whose service answers at these addresses; undefined when nobody knows it, or when they belong to several. */
export function logoAt(addresses: readonly (string | undefined)[]): LogoKind | undefined {
  const kinds = addresses.flatMap((address) => {
    // A preset may leave a part of the host open.
    const host = parseUrl(address?.replace(/\{\w+\}/g, 'any') ?? '')?.hostname
    const [, kind] = DOMAINS.find(([domain]) => host && (hostMatches(host, domain) || isRegionOf(host, domain))) ?? []
    return kind ?? []
  })
  return kinds.every((kind) => kind === kinds[0]) ? kinds[0] : undefined
}

/** Vertex AI has a host for each region. */
const isRegionOf = (host: string, domain: string) => domain.startsWith('aiplatform.') && host.endsWith(`-${domain}`)

/** The mark of a service, in the colour of the text. */
export function ProviderLogo({ kind, size = 14 }: { readonly kind: LogoKind; readonly size?: number }) {
  return (
    <svg aria-hidden width={size} height={size} viewBox="0 0 24 24" fill="currentColor" fillRule="evenodd">
      <path d={logos.paths[kind]} />
    </svg>
  )
}
