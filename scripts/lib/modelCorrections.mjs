// What the sources of scripts/models.mjs get wrong or don't know yet, looked up in the providers' own documentation at the
// end of 2026. Each correction says why it is there; it can go once its source says the same.

/** US dollars for a million tokens. */
const cost = (input, cacheRead, output, cacheWrite = 0) => ({ input, output, cacheRead, cacheWrite })

/** DeepSeek's hours of work by UTC. At other times it costs half. */
const FULL_PRICE_HOURS = [
  [1, 4],
  [6, 10],
]

/**
 * Laid over the map of the model that `like` names, so each level is written out: a key left out
 * here would keep that model's value. Null marks a level that the model doesn't take. The map has
 * no key for 'max', so `efforts` names the three outright, and piRows in scripts/models.mjs takes
 * that list as it stands instead of working one out from the levels. 'medium', the usual default,
 * isn't among them, so a model that spreads this either brings a `defaultEffort` of its own, as
 * GLM-5.4 does with 'max', or gets the level that pi's clamping finds.
 */
const LOW_HIGH_MAX = {
  thinking: { off: null, minimal: null, low: 'low', medium: null, high: 'high', xhigh: null },
  efforts: ['low', 'high', 'max'],
}
/**
 * What both Kimi K3 models share. `like` is looked up in the list of the provider being corrected,
 * so 'kimi-k2.6' has to be there, or the model isn't added and only a warning appears. Whatever
 * isn't named here or in KIMI, such as the address and the longest output, comes from that model.
 * `compat` is merged key by key, so its other settings stay.
 */
const KIMI_K3 = {
  like: 'kimi-k2.6',
  contextWindow: 1_000_000,
  compat: { supportsReasoningEffort: true },
  ...LOW_HIGH_MAX,
  why: 'It is newer than the list. It always thinks, and names its efforts.',
}
/**
 * Two providers point to this one array. That works because correctedList only reads a correction
 * and builds new models from it, so neither provider sees what was made for the other. Both
 * entries copy from 'kimi-k2.6' and not from each other, so their order decides only the order of
 * the rows. The arguments of `cost` are input, cache read, output: cost(2, 0.2, 10) is 2 dollars
 * in, 0.2 for cached input and 10 out, with 0 for cache writes.
 */
const KIMI = [
  { id: 'kimi-k3.1-pro', name: 'Kimi K3.1 Pro', cost: cost(2, 0.2, 10), ...KIMI_K3 },
  { id: 'kimi-k3', name: 'Kimi K3', cost: cost(3, 0.3, 15), ...KIMI_K3 },
]
/**
 * The zeros don't mean that the model is free. Without a `cost` here, the copy would keep the
 * price of MiniMax-M2.7 and show it as its own. With input and output both 0, piRows leaves `cost`
 * out of the row, so the price counts as unknown. Both MiniMax providers share the array, and each
 * looks for MiniMax-M2.7 in its own list.
 */
const MINIMAX = [
  {
    id: 'MiniMax-M4',
    name: 'MiniMax M4',
    like: 'MiniMax-M2.7',
    contextWindow: 1_000_000,
    input: ['text', 'image'],
    cost: cost(0, 0, 0),
    why: 'It is newer than the list. No source tells its price.',
  },
]
/**
 * The pattern isn't tied to the beginning, so it also finds ids with a vendor in front, such as
 * openai/gpt-oss-120b. Groq and Cerebras share it, and it has no `g` flag, with which test() would
 * remember a position from one model to the next. Only 'minimal' is struck out; the other levels
 * stay as pi's map has them, and piRows works out the efforts from what is left.
 */
const GPT_OSS = {
  ids: /gpt-oss-\d/,
  thinking: { minimal: null },
  why: 'These models have three efforts.',
}

/**
 * Corrections of pi's list by provider, applied in their order. `ids` chooses models, `id` with `like` adds one that has
 * all other facts of another. `thinking` is laid over pi's map of levels, `compat` over its settings, and `efforts` says
 * what pi's levels can't.
 */
export const LIST_CORRECTIONS = {
  anthropic: [
    { ids: /^claude-sonnet-4-6$/, maxTokens: 128_000, why: 'The list has what its predecessor could write.' },
  ],
  openai: [
    { ids: /^gpt-5\.[1-5]/, thinking: { minimal: null }, why: 'GPT-5.1 and later refuse "minimal".' },
    { ids: /^gpt-5\.[1-5]$/, thinking: { off: 'none' }, why: 'They can answer without reasoning.' },
  ],
  'openai-codex': [{ ids: /^gpt-5\.[1-5]/, thinking: { minimal: null }, why: 'GPT-5.1 and later refuse "minimal".' }],
  xai: [
    {
      ids: /^grok-4\.20-/,
      contextWindow: 1_000_000,
      cost: cost(1.25, 0.2, 2.5),
      efforts: [],
      why: 'Window and price were lowered after the list was made. The model decides itself how much it reasons.',
    },
    {
      ids: /^grok-4\.3$/,
      thinking: { off: 'none', minimal: null },
      compat: { supportsReasoningEffort: true },
      why: 'The first one here that takes an effort.',
    },
    {
      id: 'grok-4.7',
      name: 'Grok 4.7',
      like: 'grok-4.3',
      contextWindow: 500_000,
      cost: cost(2, 0.5, 6),
      thinking: { off: null },
      why: 'It is newer than the list, and always reasons.',
    },
    { ids: /^grok-(4-1-fast|code-fast)/, isGone: true, why: 'They were retired on 2026-05-15.' },
  ],
  google: [
    { ids: /^gemini-3\.1-pro/, thinking: { medium: 'MEDIUM' }, why: 'Gemini 3.1 Pro has a third effort.' },
    {
      id: 'gemini-3.1-flash-lite',
      name: 'Gemini 3.1 Flash Lite',
      like: 'gemini-3.1-flash-lite-preview',
      cost: cost(0.25, 0.025, 1.5),
      defaultEffort: 'minimal',
      why: 'The preview is over. What the list takes for the price of a cache write is an hour of storage.',
    },
    {
      id: 'gemini-4-argon',
      name: 'Gemini 4 Argon',
      like: 'gemini-3.1-pro-preview',
      cost: cost(4, 0.2, 20),
      why: 'It is newer than the list.',
    },
    {
      id: 'gemini-3.8-flash',
      name: 'Gemini 3.8 Flash',
      like: 'gemini-3-flash-preview',
      cost: cost(0.75, 0.075, 3.75),
      why: 'It is newer than the list.',
    },
    { ids: /^gemini-2\.5-flash-lite$/, cost: cost(0.1, 0.01, 0.4), why: 'Cached input became cheaper.' },
    {
      ids: /^gemini-(3\.1-flash-lite-preview|2\.5-(pro|flash)(-preview.*)?)$/,
      isGone: true,
      why: 'They were shut down by 2026-12-01; other models answer to these names, at other prices.',
    },
  ],
  deepseek: [
    {
      id: 'deepseek-flash',
      name: 'DeepSeek Flash',
      like: 'deepseek-v4-flash',
      why: 'The model has a new name.',
    },
    {
      ids: /flash$/,
      input: ['text', 'image'],
      cost: { ...cost(0.3, 0.006, 1.2), fullPriceHours: FULL_PRICE_HOURS },
      why: 'The old name is answered by the new model.',
    },
    {
      ids: /^deepseek-v4-pro$/,
      cost: { ...cost(1.32, 0.044, 3.96), fullPriceHours: FULL_PRICE_HOURS },
      why: 'The list has the price of its first weeks.',
    },
    {
      ids: /./,
      thinking: { minimal: null, low: 'low', medium: null, high: 'high', xhigh: null },
      efforts: ['low', 'high', 'max'],
      why: 'What lies between these three is taken for one of them.',
    },
  ],
  mistral: [
    { ids: /^mistral-large-latest$/, contextWindow: 1_000_000, why: 'It is Mistral Large 4 now.' },
    {
      ids: /^mistral-(small|medium)-(latest|2603|2604|3\.5)$/,
      thinking: { minimal: null, low: null, medium: null },
      why: 'They reason or they do not.',
    },
    { ids: /^devstral-medium-latest$/, isGone: true, why: 'It was retired on 2026-07-30.' },
  ],
  moonshotai: KIMI,
  'moonshotai-cn': KIMI,
  zai: [
    {
      ids: /^glm-5\.1$/,
      cost: cost(1.4, 0.26, 4.4),
      why: 'The list knows the subscription only, which has no prices.',
    },
    {
      id: 'glm-5.4',
      name: 'GLM-5.4',
      like: 'glm-5.1',
      contextWindow: 1_000_000,
      input: ['text', 'image'],
      ...LOW_HIGH_MAX,
      defaultEffort: 'max',
      why: 'It is newer than the list. It always thinks.',
    },
  ],
  minimax: MINIMAX,
  'minimax-cn': MINIMAX,
  groq: [
    GPT_OSS,
    {
      id: 'qwen/qwen3.8-27b',
      name: 'Qwen3.8 27B',
      like: 'qwen/qwen3-32b',
      input: ['text', 'image'],
      maxTokens: 16_384,
      cost: cost(0.8, 0, 4),
      thinking: { off: 'none', low: 'low', medium: 'medium', high: 'high' },
      why: 'It is newer than the list.',
    },
    { ids: /^llama-3\.3-70b-versatile$/, isGone: true, why: 'It was shut down on 2026-08-16.' },
  ],
  cerebras: [
    GPT_OSS,
    { ids: /^(llama3\.1-8b|qwen-3-235b-a22b-instruct-2507)$/, isGone: true, why: 'Both are gone since 2026-05-27.' },
  ],
}

/**
 * Prices as the registry names them, while `cost` has the names of pi's list. Both take the cached
 * price second, before the output. A cache price of 0 or undefined is left out, which says that it
 * isn't known: price(1, undefined, 5) has only inputPerMtok 1 and outputPerMtok 5, and price(8,
 * 0.4, 40, 10) has all four fields. This matters for `longPrompts`, which raises only the fields
 * that are there. Currency, variant and first day are added by correctedEntry, unless the entry
 * brings its own day.
 */
const price = (inputPerMtok, cacheReadPerMtok, outputPerMtok, cacheCreatePerMtok) => ({
  inputPerMtok,
  outputPerMtok,
  ...(cacheReadPerMtok ? { cacheReadPerMtok } : {}),
  ...(cacheCreatePerMtok ? { cacheCreatePerMtok } : {}),
})
/**
 * The reason shared by entries whose `prices` replace whatever the registry entry had. They have
 * to stand before the `longPrompts` correction of the same models, which works on the prices it
 * finds: gpt-6-astra first gets 10 in and 50 out, then splits into that price up to 272,000 tokens
 * and 20 in and 75 out from there on. In the other order the second price would be overwritten.
 */
const NO_SOURCE = 'None of the sources has prices of these models.'

/**
 * Corrections of single entries of the registry, applied in their order. `longPrompts` says from how many tokens on, and
 * how many times as much, a whole request costs.
 */
export const ENTRY_CORRECTIONS = [
  {
    ids: /^anthropic\/claude-(opus-5-[56]|sonnet-5-6|haiku-5-5)$/,
    defaultEffort: 'medium',
    why: 'Claude Code names the efforts, and not which of them is the usual one.',
  },
  { ids: /^anthropic\/claude-opus-4-8$/, supportsFastMode: false, why: 'The API refuses it since 2026-11-30.' },
  {
    ids: /^anthropic\/claude-(opus-4-8|[a-z]+-5(-\d)?)$/,
    maxOutput: 128_000,
    why: "pi's list is older than these models.",
  },
  {
    ids: /^anthropic\/claude-haiku-5-5$/,
    longPromptPrices: { cacheReadPerMtok: 0.05 },
    why: 'Claude Code tells only the main prices of long prompts.',
  },
  { ids: /^openai\/gpt-6\.[23]-astra$/, prices: [price(8, 0.4, 40, 10)], why: NO_SOURCE },
  { ids: /^openai\/gpt-6-astra$/, prices: [price(10, 1, 50, 12.5)], why: NO_SOURCE },
  { ids: /^openai\/gpt-6(\.[12])?-sol$/, prices: [price(2, 0.2, 10)], why: NO_SOURCE },
  { ids: /^openai\/gpt-6\.1-terra$/, prices: [price(1, undefined, 5)], why: NO_SOURCE },
  { ids: /^openai\/gpt-6-luna$/, prices: [price(0.1, 0.01, 0.5)], why: NO_SOURCE },
  { ids: /^openai\/gpt-5\.6-sol$/, prices: [price(4, 0.4, 20)], why: NO_SOURCE },
  { ids: /^openai\/gpt-5\.6-terra$/, prices: [price(2, 0.2, 12)], why: NO_SOURCE },
  { ids: /^openai\/gpt-5\.6-luna$/, prices: [price(0.2, 0.02, 1.2)], why: NO_SOURCE },
  {
    ids: /^google\/gemini-3\.8-flash$/,
    prices: [
      { ...price(0.75, 0.075, 3.75), effectiveFrom: '2026-01-01', effectiveUntil: '2027-01-01' },
      { ...price(1.5, undefined, 7.5), effectiveFrom: '2027-01-01' },
    ],
    why: 'Its price was announced to double.',
  },
  {
    ids: /^openai\/gpt-(5\.6|6)/,
    longPrompts: { from: 272_000, input: 2, output: 1.5 },
    why: "No source knows OpenAI's second price.",
  },
  { ids: /^xai\//, longPrompts: { from: 200_000, input: 2, output: 2 }, why: "No source knows xAI's second price." },
  {
    ids: /^google\/gemini-3\.1-pro/,
    longPrompts: { from: 200_000, input: 2, output: 1.5 },
    why: "No source knows Google's second price.",
  },
]
