/*
 * Runs recorded answers of several services through withUsage and prices their tokens, to check
 * the way from bytes to money. Each report carries the recorded text, the tokens expected from it
 * and their cost. The test first checks that the text passes unchanged and that the counts match,
 * then lets priceUses reckon the cost from a catalog with a single model. As pricing starts from
 * the expected counts, a wrong count and a wrong price fail at different checks.
 */
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import type { ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { freshHome } from '../../../e2e/support/app'
import { createLogger } from '../foundation/logger'
import { withUsage } from '../modelProxy/answerUsage'
import { OwnPrices } from './ownPrices'
import { PriceList } from './priceList'
import { priceUses } from './prices'

/**
 * The four prices all differ, so tokens priced as the wrong kind change the cost. They are per
 * million tokens.
 */
const model = { id: 'm', name: 'm', efforts: [], cost: { input: 2, output: 10, cacheRead: 0.2, cacheWrite: 2.5 } }
const provider = {
  id: 'p',
  name: 'p',
  source: 'user',
  agents: ['pi'],
  auth: { method: 'apiKey' },
  routing: {},
} as const
/**
 * No modelRegistry is given, so the price has to come from the cost of the model itself.
 */
const catalog: ModelCatalog = { presets: [], providers: [{ ...provider, models: { pi: [model] } }] }

/**
 * The blank line ends a server-sent event; without it two would run into one.
 */
const events = (...data: readonly unknown[]) => data.map((one) => `data: ${JSON.stringify(one)}\n\n`).join('')

// What services say of a request, as they were recorded, without the answers themselves.
const REPORTS: readonly (readonly [string, string, TokenCounts, cost: number])[] = [
  [
    'Messages: the input at the start, the output at the end',
    events(
      {
        type: 'message_start',
        message: {
          usage: {
            input_tokens: 3,
            cache_creation_input_tokens: 1200,
            cache_read_input_tokens: 40_000,
            output_tokens: 1,
          },
        },
      },
      { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage: { output_tokens: 512 } },
      { type: 'message_stop' },
    ),
    { inputTokens: 3, outputTokens: 512, cacheReadTokens: 40_000, cacheCreateTokens: 1200 },
    (3 * 2 + 512 * 10 + 40_000 * 0.2 + 1200 * 2.5) / 1e6,
  ],
  [
    'Responses: the cached part is among the input, and only the end counts',
    events(
      { type: 'response.created', response: { usage: null } },
      {
        type: 'response.completed',
        response: {
          usage: {
            input_tokens: 30_000,
            input_tokens_details: { cached_tokens: 28_000 },
            output_tokens: 900,
            output_tokens_details: { reasoning_tokens: 640 },
            total_tokens: 30_900,
          },
        },
      },
    ),
    { inputTokens: 2000, outputTokens: 900, cacheReadTokens: 28_000, cacheCreateTokens: 0 },
    (2000 * 2 + 900 * 10 + 28_000 * 0.2) / 1e6,
  ],
  [
    'Chat Completions: in a piece of its own',
    `${events(
      { choices: [{ index: 0, delta: { content: 'usage' } }], usage: null },
      {
        choices: [],
        usage: {
          prompt_tokens: 1000,
          completion_tokens: 50,
          total_tokens: 1050,
          prompt_tokens_details: { cached_tokens: 800 },
        },
      },
    )}data: [DONE]\n\n`,
    { inputTokens: 200, outputTokens: 50, cacheReadTokens: 800, cacheCreateTokens: 0 },
    (200 * 2 + 50 * 10 + 800 * 0.2) / 1e6,
  ],
  [
    "DeepSeek's Chat Completions: the cache under a name of its own, in an answer of one piece",
    JSON.stringify({
      choices: [{ message: { content: 'hi' } }],
      usage: {
        prompt_tokens: 1000,
        completion_tokens: 50,
        prompt_cache_hit_tokens: 600,
        prompt_cache_miss_tokens: 400,
      },
    }),
    { inputTokens: 400, outputTokens: 50, cacheReadTokens: 600, cacheCreateTokens: 0 },
    (400 * 2 + 50 * 10 + 600 * 0.2) / 1e6,
  ],
  [
    'Gemini: with each piece, growing; thoughts are charged like words',
    events(
      { candidates: [{}], usageMetadata: { promptTokenCount: 500, totalTokenCount: 500 } },
      {
        candidates: [{ finishReason: 'STOP' }],
        usageMetadata: {
          promptTokenCount: 500,
          cachedContentTokenCount: 100,
          candidatesTokenCount: 20,
          thoughtsTokenCount: 180,
          totalTokenCount: 700,
        },
      },
    ),
    { inputTokens: 400, outputTokens: 200, cacheReadTokens: 100, cacheCreateTokens: 0 },
    (400 * 2 + 200 * 10 + 100 * 0.2) / 1e6,
  ],
]

test.each(REPORTS)('%s', async (_, recorded, counts, cost) => {
  let told: TokenCounts | undefined
  const bytes = Buffer.from(recorded)
  async function* inPieces() {
    // Pieces of 100 bytes cut through lines and events, so the reader has to join them: 250 bytes
    // arrive as 100, 100 and 50.
    for (let at = 0; at < bytes.length; at += 100) yield bytes.subarray(at, at + 100)
  }
  // A report that starts with a brace is one JSON answer; the others are streams.
  const contentType = recorded.startsWith('{') ? 'application/json' : 'text/event-stream'
  const answer = { status: 200, headers: { 'content-type': contentType }, hideCredentials: String, discard() {} }
  const { body } = withUsage({ ...answer, body: inPieces() }, (tokens) => {
    told = tokens
  })
  const passed: Buffer[] = []
  // The body has to be read to its end before the checks, since inPieces yields nothing until it
  // is asked.
  for await (const chunk of body) passed.push(chunk)
  expect(Buffer.concat(passed).toString()).toBe(recorded)
  expect(told).toEqual(counts)

  const home = freshHome()
  // The expected costs use the list's figures, so this file must hold no price for the model.
  const own = new OwnPrices({ ownerScopedUserDataPath: () => `${home}/prices.json` }, createLogger('test'))
  const list = new PriceList({ getActiveCatalog: () => catalog })
  const usedWith = { agentKind: 'pi', providerId: 'p', model: 'm', isSubscription: false, at: new Date() } as const
  // The counts name no model, so priceUses takes m from usedWith, and one use gives one entry.
  const [priced] = priceUses([counts], usedWith, { list, own })
  // For the first report, 6 + 5120 + 8000 + 3000 = 16,126, and a millionth of that is 0.016126.
  // The tolerance is far below the 0.0000002 that one token read from the cache costs, so a single
  // token too many would show.
  expect(priced?.money?.amount).toBeCloseTo(cost, 12)
})
