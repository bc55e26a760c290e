/** Who makes a model, as far as its id tells. */
export interface ModelBrand {
  readonly key: string
  readonly label: string
}

/**
 * The patterns are anchored at the start and tested against a lowercased name, so they must be
 * written in lower case. The o\d of OpenAI needs its digit, or any name that starts with an o
 * would match.
 */
const BRANDS: readonly (readonly [key: string, label: string, ids: RegExp])[] = [
  ['anthropic', 'Anthropic', /^claude/],
  ['openai', 'OpenAI', /^(?:gpt|chatgpt|codex|o\d|text-embedding|dall-e|sora|whisper)/],
  ['google', 'Google', /^(?:gemini|gemma|imagen|veo)/],
  ['xai', 'xAI', /^grok/],
  ['deepseek', 'DeepSeek', /^deepseek/],
  ['qwen', 'Qwen', /^(?:qwen|qwq|qvq)/],
  ['moonshot', 'Moonshot AI', /^(?:kimi|moonshot)/],
  ['zhipu', 'Zhipu AI', /^(?:glm|chatglm|cogview|cogvideo)/],
  ['minimax', 'MiniMax', /^(?:minimax|abab)/],
  ['mistral', 'Mistral', /^(?:mistral|ministral|mixtral|codestral|devstral|magistral|pixtral)/],
  ['meta', 'Meta', /^(?:meta-)?llama/],
]

/** Gateways put the maker, or a path, before the name. */
export function modelBrand(modelId: string): ModelBrand | undefined {
  // OpenAI/GPT-4o becomes gpt-4o. An id that ends in a slash leaves an empty name, which matches
  // no pattern.
  const name = modelId.toLowerCase().split('/').at(-1) ?? ''
  const [key, label] = BRANDS.find(([, , ids]) => ids.test(name)) ?? []
  return key && label ? { key, label } : undefined
}
