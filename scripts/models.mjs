// node scripts/models.mjs: writes resources/models/registry.json and provider-models.json anew from what the installed
// agent programs and pi's model list say, as far as lib/modelCorrections.mjs doesn't know better. What nobody says is left
// out. The other documents there are kept by hand.
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { readClaudeModels } from './lib/claudeModels.mjs'
import { ENTRY_CORRECTIONS, LIST_CORRECTIONS } from './lib/modelCorrections.mjs'
import { installTestAgents } from './lib/prepare.mjs'
import { root, run } from './lib/run.mjs'

/**
 * In rising order. codexEntries filters this list by what a model supports, so the efforts come
 * out in this order whatever order Codex has, and one that isn't named here is left out.
 */
const EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']
/** No source names the first day of a price, so it is the beginning of the year in which it was read. */
const effectiveFrom = `${new Date().getFullYear()}-01-01`

/** pi's names of the catalog providers that our own providers and presets reach. */
const PI_PROVIDERS = [
  'anthropic',
  'openai',
  'openai-codex',
  'xai',
  'google',
  'openrouter',
  'deepseek',
  'mistral',
  'moonshotai',
  'moonshotai-cn',
  'zai',
  'minimax',
  'minimax-cn',
  'groq',
  'cerebras',
]
const OPENROUTER_VENDORS = /^(anthropic|openai|google|x-ai|deepseek|moonshotai|z-ai|minimax|qwen|mistralai)\//
/** What pi asks for by itself, or the next that the model takes. */
const PI_DEFAULT_EFFORT = 'medium'
/**
 * The order becomes `sortOrder`. Each id must be in the corrected list, or piEntries throws;
 * grok-4.7 gets there through LIST_CORRECTIONS.
 */
const XAI_MODELS = ['grok-4.7', 'grok-4.3', 'grok-4.20-0309-reasoning']
const GOOGLE_MODELS = [
  'gemini-4-argon',
  'gemini-3.8-flash',
  'gemini-3.1-pro-preview',
  'gemini-3-flash-preview',
  'gemini-3.1-flash-lite',
  'gemini-2.5-flash-lite',
]

await installTestAgents()
const agents = path.join(root, 'e2e/agents/node_modules')
const piAi = path.join(agents, '@mariozechner/pi-ai/dist')
/**
 * Imported here and not at the top, because a static import would be resolved before
 * installTestAgents has put the package there. Windows needs the file URL, since import() doesn't
 * take a path with a drive letter.
 */
const { clampThinkingLevel, getModels, getSupportedThinkingLevels } = await import(
  pathToFileURL(path.join(piAi, 'models.js')).href
)

/**
 * Must be filled before the registry, whose entries look up their longest output and prices in
 * these rows.
 */
const providers = Object.fromEntries(PI_PROVIDERS.map((id) => [id, piRows(id)]))
const registry = {
  schemaVersion: 5,
  updatedAt: new Date().toISOString(),
  models: [
    ...(await claudeEntries()),
    ...(await codexEntries()),
    ...piEntries('xai', XAI_MODELS, ['codex', 'pi']),
    ...piEntries('google', GOOGLE_MODELS, ['claude-code', 'codex', 'pi']),
  ].map(correctedEntry),
}
await write('registry.json', registry)
await write('provider-models.json', { generatedAt: registry.updatedAt, providers })

function piRows(providerId) {
  const models = correctedList(providerId).filter(
    ({ id }) => providerId !== 'openrouter' || OPENROUTER_VENDORS.test(id),
  )
  // `efforts` and `defaultEffort` come from the corrections, so they are taken out before pi's
  // functions see the model. What the row has no field for, such as `compat` and
  // `thinkingLevelMap`, goes on to `execution.pi`.
  return models.map(({ efforts: named, defaultEffort = PI_DEFAULT_EFFORT, ...model }) => {
    const { id, name, baseUrl, contextWindow, maxTokens, input, reasoning, cost, provider: _, ...pi } = model
    const levels = getSupportedThinkingLevels(model).filter((level) => level !== 'off')
    // An empty list counts as named, too: grok-4.20 gets no efforts and so no default. Otherwise
    // 'none' comes first where the model can be told not to reason, as with grok-4.3, whose `off`
    // is 'none'.
    const efforts = named ?? [...(model.thinkingLevelMap?.off === 'none' ? ['none'] : []), ...levels]
    return {
      id,
      name,
      upstream: baseUrl,
      contextWindow,
      ...(maxTokens > 0 ? { maxOutput: maxTokens } : {}),
      modalities: { input, output: ['text'] },
      reasoning,
      ...(cost.input || cost.output ? { cost } : {}),
      efforts,
      ...(efforts.length ? { defaultEffort: nextEffort(model, efforts, defaultEffort) } : {}),
      supportsImageInput: input.includes('image'),
      execution: { pi },
    }
  })
}

/**
 * GLM-5.4 wants 'max' and has it among its efforts, so pi isn't asked. Kimi K3 has low, high and
 * max but not 'medium', so pi picks a level from the model's own map.
 */
function nextEffort(model, efforts, wanted) {
  return efforts.includes(wanted) ? wanted : clampThinkingLevel(model, wanted)
}

function correctedList(providerId) {
  let models = getModels(providerId)
  // Each correction works on the result of those before it. So grok-4.7 copies a grok-4.3 that is
  // already corrected, and gemini-3.1-flash-lite copies its preview before a later correction
  // removes that. `facts` is whatever isn't taken out here, and replaces the model's fields whole.
  for (const { id, ids, like, isGone, thinking, compat, why, ...facts } of LIST_CORRECTIONS[providerId] ?? []) {
    const correct = (model) => ({
      ...model,
      ...facts,
      ...(thinking ? { thinkingLevelMap: { ...model.thinkingLevelMap, ...thinking } } : {}),
      ...(compat ? { compat: { ...model.compat, ...compat } } : {}),
    })
    const chosen = models.filter((model) => (like ? model.id === like : ids.test(model.id)))
    // Also true when the list has meanwhile got a model that a correction would add. The
    // correction is then skipped with a warning, and the list's own facts stay.
    if (!chosen.length || models.some((model) => model.id === id)) {
      console.warn(`${providerId}: a correction has nothing to correct any more (${id ?? ids}: ${why})`)
    } else if (id) models = [...models, { ...correct(chosen[0]), id }]
    else if (isGone) models = models.filter((model) => !chosen.includes(model))
    else models = models.map((model) => (chosen.includes(model) ? correct(model) : model))
  }
  return models
}

function correctedEntry(entry) {
  let corrected = entry
  for (const correction of ENTRY_CORRECTIONS.filter(({ ids }) => ids.test(entry.id))) {
    const { ids: _, why: _why, prices, longPrompts, longPromptPrices, ...facts } = correction
    // The price is spread last, so its own dates win: the second price of gemini-3.8-flash keeps
    // 2027-01-01 as its first day.
    const known = prices?.map((price) => ({ currency: 'USD', variant: 'standard', effectiveFrom, ...price }))
    // `longPromptPrices` touches only a price that begins at some number of tokens, while
    // `longPrompts` splits every price in two. An entry without prices stays without them.
    const referencePrices = (known ?? corrected.referencePrices ?? []).flatMap((price) => {
      if (longPromptPrices && price.minInputTokens) return [{ ...price, ...longPromptPrices }]
      return longPrompts ? withLongPrompts(price, longPrompts) : [price]
    })
    corrected = { ...corrected, ...facts, ...(referencePrices.length ? { referencePrices } : {}) }
  }
  return corrected
}

/**
 * Expects a price that holds for any length. grok-4.7 costs 2 in, 0.5 cached and 6 out; with
 * 200,000 tokens and both factors 2 it keeps that below the limit and costs 4, 1 and 12 from there
 * on. Cache prices follow the input factor. Rounding to four places cuts off the remains of
 * floating-point arithmetic.
 */
function withLongPrompts(price, { from, input, output }) {
  const factors = {
    inputPerMtok: input,
    outputPerMtok: output,
    cacheReadPerMtok: input,
    cacheCreatePerMtok: input,
  }
  const raised = Object.entries(factors).filter(([field]) => price[field] !== undefined)
  return [
    { ...price, maxInputTokens: from },
    {
      ...price,
      minInputTokens: from,
      ...Object.fromEntries(raised.map(([field, factor]) => [field, Number((price[field] * factor).toFixed(4))])),
    },
  ]
}

async function claudeEntries() {
  const models = await readClaudeModels()
  return models.map((model, index) => ({
    id: `anthropic/${model.id}`,
    name: model.name,
    sortOrder: index,
    contextWindow: model.contextWindow,
    // Claude Code only says how much it asks for, which can be less than the model gives.
    ...maxOutputOf(providers.anthropic.find((row) => row.id === model.id)),
    efforts: model.efforts,
    ...(model.efforts.includes('high') ? { defaultEffort: 'high' } : {}),
    supportsFastMode: model.supportsFastMode,
    supportsImageInput: true,
    ...(model.isCurrent ? {} : { defaultEnabled: false }),
    ...(index === 0 ? { newSessionDefault: ['claude-code'] } : {}),
    agents: ['claude-code'],
    routes: [{ providerId: 'anthropic', modelId: model.id, agents: ['claude-code'] }],
    ...(model.prices ? { referencePrices: claudePrices(model) } : {}),
  }))
}

/**
 * The long price brings its own `minInputTokens`, which also ends the first price, so that the two
 * ranges meet.
 */
function claudePrices({ prices, longPromptPrices }) {
  const price = { currency: 'USD', variant: 'standard', effectiveFrom }
  if (!longPromptPrices) return [{ ...price, ...prices }]
  return [
    { ...price, maxInputTokens: longPromptPrices.minInputTokens, ...prices },
    { ...price, ...longPromptPrices },
  ]
}

/**
 * Codex runs with an empty home of its own and hardly any environment, so that the settings of
 * whoever starts this don't change the answer.
 */
async function codexEntries() {
  const home = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-models-'))
  const env = { PATH: process.env.PATH, HOME: home, CODEX_HOME: home }
  const { output } = await run(path.join(agents, '.bin/codex'), ['debug', 'models', '--bundled'], { env })
  fs.rmSync(home, { recursive: true, force: true })
  // `run` joins both output streams, so whatever comes before the first brace is skipped. Text
  // after the JSON would make the parsing fail.
  const { models } = JSON.parse(output.slice(output.indexOf('{')))
  // The lowest priority number comes first, and that model becomes the default of new sessions.
  const listed = models.filter((model) => model.visibility === 'list').sort((a, b) => a.priority - b.priority)
  return listed.map((model, index) => ({
    id: `openai/${model.slug}`,
    name: model.display_name,
    description: model.description,
    sortOrder: index,
    contextWindow: model.context_window,
    contextWindowMax: model.max_context_window,
    ...maxOutputOf(providers.openai.find((row) => row.id === model.slug)),
    efforts: EFFORTS.filter((effort) => model.supported_reasoning_levels.some((level) => level.effort === effort)),
    defaultEffort: model.default_reasoning_level,
    supportsFastMode: model.additional_speed_tiers.includes('fast'),
    supportsImageInput: model.input_modalities.includes('image'),
    ...(model.upgrade ? { defaultEnabled: false } : {}),
    ...(index === 0 ? { newSessionDefault: ['codex'] } : {}),
    agents: ['claude-code', 'codex', 'pi'],
    perAgent: { pi: { api: 'openai-codex-responses' } },
    routes: [{ providerId: 'openai', modelId: model.slug, agents: ['codex', 'pi'] }],
    ...pricesOf(providers.openai.find((row) => row.id === model.slug)),
  }))
}

/**
 * `agents` limits only the route; the entry itself names all three. An id without a row throws
 * before either file is written, so the old ones stay.
 */
function piEntries(providerId, ids, agents) {
  return ids.map((id, index) => {
    const row = providers[providerId].find((candidate) => candidate.id === id)
    if (!row) throw new Error(`${providerId} has no model ${id}`)
    const { name, contextWindow, maxOutput, supportsImageInput, efforts, defaultEffort } = row
    return {
      id: `${providerId}/${id}`,
      name,
      sortOrder: index,
      contextWindow,
      maxOutput,
      efforts,
      ...(defaultEffort ? { defaultEffort } : {}),
      supportsImageInput,
      agents: ['claude-code', 'codex', 'pi'],
      routes: [{ providerId, modelId: id, agents }],
      ...pricesOf(row),
    }
  })
}

function maxOutputOf(row) {
  return row?.maxOutput ? { maxOutput: row.maxOutput } : {}
}

/**
 * A cache price of 0 is left out instead of being shown as free: grok-4.7 has no price for cache
 * writes, so it gets no `cacheCreatePerMtok`.
 */
function pricesOf(row) {
  if (!row?.cost) return {}
  const { input, output, cacheRead, cacheWrite } = row.cost
  const prices = {
    inputPerMtok: input,
    outputPerMtok: output,
    ...(cacheRead ? { cacheReadPerMtok: cacheRead } : {}),
    ...(cacheWrite ? { cacheCreatePerMtok: cacheWrite } : {}),
  }
  return { referencePrices: [{ currency: 'USD', variant: 'standard', effectiveFrom, ...prices }] }
}

async function write(name, document) {
  const file = path.join(root, 'resources/models', name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, JSON.stringify(document, null, 2))
  await run(tool('biome'), ['format', '--write', file])
  console.log(`${name}: ${fs.statSync(file).size} bytes`)
}
