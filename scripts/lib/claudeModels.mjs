// What the installed Claude Code says of the models it knows: names, efforts, windows and list prices. It talks to a
// server on this computer that answers every request with the usage we want to see priced.
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import http from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { root } from './run.mjs'

/**
 * Large enough for a cost that can be turned into a price per million: 0.25 dollars for 50,000
 * tokens are 5 dollars for a million.
 */
const PRICED_TOKENS = 50_000
/**
 * The keys serve twice: as the first part of the server's address, by which answerWithUsage knows
 * what to report, and as the names of the prices in the result.
 */
const USAGES = {
  inputPerMtok: { input_tokens: PRICED_TOKENS },
  outputPerMtok: { output_tokens: PRICED_TOKENS },
  cacheReadPerMtok: { cache_read_input_tokens: PRICED_TOKENS },
  cacheCreatePerMtok: { cache_creation_input_tokens: PRICED_TOKENS },
}

/**
 * Asks for the offered models first, then for older published ones, and prices each of them. The
 * temporary home keeps the user's own settings out, and it goes away with the server even after a
 * failure.
 */
export async function readClaudeModels() {
  const home = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-models-'))
  const server = http.createServer(answerWithUsage)
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve))
  const claude = (args, usage, firstLine) =>
    runClaude(args, { home, baseUrl: `http://127.0.0.1:${server.address().port}/${usage}`, firstLine })
  try {
    const current = (await offeredModels(claude)).filter((row) => row.value !== 'default')
    const published = publishedModelIds().filter((id) => !current.some((row) => row.resolvedModel === id))
    // An older model is listed only when it is asked for by its id. Where no row has that id, the
    // result is undefined and is filtered out below.
    const older = await Promise.all(
      published.map(async (id) => (await offeredModels(claude, id)).find((row) => row.value === id)),
    )
    const models = []
    // One model after the other, since describe already starts a process for each kind of price.
    for (const row of [...current, ...older.filter(Boolean)]) models.push(await describe(claude, row, current))
    return models
  } finally {
    server.close()
    fs.rmSync(home, { recursive: true, force: true })
  }
}

/** The ids that the vendor's library names, without dated doubles and models that need an invitation. */
function publishedModelIds() {
  const types = fs.readFileSync(
    path.join(root, 'node_modules/@anthropic-ai/sdk/resources/messages/messages.d.ts'),
    'utf8',
  )
  // If the type isn't found, the union is empty, and only the currently offered models remain.
  const [, union = ''] = /export type Model = ([^;]+);/.exec(types) ?? []
  const ids = [...union.matchAll(/'(claude-[a-z0-9-]+)'/g)].map(([, id]) => id)
  return ids.filter((id) => !/\d{8}$|mythos/.test(id))
}

/**
 * Needs no prompt: the models stand in the reply to the initialize request that runClaude writes.
 * The usage only fills the address here.
 */
async function offeredModels(claude, model) {
  const args = ['--output-format', 'stream-json', '--verbose', '--input-format', 'stream-json']
  const line = await claude([...args, ...(model ? ['--model', model] : [])], 'inputPerMtok', true)
  return JSON.parse(line).response.response.models
}

async function describe(claude, row, current) {
  const id = row.resolvedModel
  // Each run reports tokens of a single kind, so that its whole cost belongs to that kind.
  const runs = await Promise.all(
    Object.keys(USAGES).map(async (usage) => {
      const output = await claude(['-p', 'hi', '--model', id, '--output-format', 'json', '--tools', ''], usage)
      const answer = JSON.parse(output)
      // The output is either one result or a list of messages with the result at its end.
      return [usage, (Array.isArray(answer) ? answer.at(-1) : answer).modelUsage[id]]
    }),
  )
  const known = runs[0][1]
  // A cost of 0.15 dollars gives 0.15 * 1,000,000 / 50,000 = 3 dollars per million. Rounding to
  // four decimals removes the noise of floating point.
  const prices = runs.map(([usage, used]) => [usage, Number(((used.costUSD * 1e6) / PRICED_TOKENS).toFixed(4))])
  // "($10/$37.5 for prompts over 200k)" gives 10 for input and 37.5 for output from 200,000 tokens
  // on. Without such words the match is null, and so is longPromptPrices.
  const longPrompts = /\(\$([\d.]+)\/\$([\d.]+) for prompts over (\d+)k\)/.exec(row.description)
  return {
    id,
    name: displayName(id),
    isCurrent: current.includes(row),
    efforts: row.supportedEffortLevels ?? [],
    supportsFastMode: row.supportsFastMode === true,
    contextWindow: known.contextWindow,
    prices: known.costBasis === 'list' ? Object.fromEntries(prices) : undefined,
    longPromptPrices: longPrompts && {
      minInputTokens: Number(longPrompts[3]) * 1000,
      inputPerMtok: Number(longPrompts[1]),
      outputPerMtok: Number(longPrompts[2]),
    },
  }
}

/** "claude-opus-5-6" is "Claude Opus 5.6". */
function displayName(id) {
  // Takes only ids of this shape; for another one the match is null and this line throws.
  // "claude-opus-5" has no second number and stays "Claude Opus 5".
  const [, family, version] = /^claude-([a-z]+)-([\d-]+)$/.exec(id)
  return `Claude ${family[0].toUpperCase()}${family.slice(1)} ${version.replace('-', '.')}`
}

/**
 * Resolves with all that was printed, or with firstLine only with the first line. The exit code
 * isn't looked at, so a failed run shows when the caller parses the text.
 */
function runClaude(args, { home, baseUrl, firstLine = false }) {
  // Built anew instead of copied from process.env, so that no key or setting of the caller gets
  // in.
  const env = {
    PATH: process.env.PATH,
    HOME: home,
    CLAUDE_CONFIG_DIR: home,
    ANTHROPIC_API_KEY: 'none',
    ANTHROPIC_BASE_URL: baseUrl,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    // Nothing but our own server is to be reached.
    HTTPS_PROXY: 'http://127.0.0.1:9',
    NO_PROXY: '127.0.0.1,localhost',
  }
  const binary = path.join(
    root,
    `node_modules/@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/claude`,
  )
  return new Promise((resolve, reject) => {
    const child = spawn(binary, args, { cwd: home, env, stdio: ['pipe', 'pipe', 'ignore'] })
    // After a minute the process is ended, and what it printed until then is the result.
    const timer = setTimeout(() => child.kill(), 60_000)
    let output = ''
    child.stdout.on('data', (chunk) => {
      output += chunk
      // In this mode the input stays open, so the process is ended as soon as a full line has
      // come. A chunk may hold only a part of it.
      if (firstLine && output.includes('\n')) child.kill()
    })
    child.on('error', reject)
    child.on('close', () => {
      clearTimeout(timer)
      resolve(firstLine ? output.split('\n')[0] : output)
    })
    if (!firstLine) return child.stdin.end()
    const request = { type: 'control_request', request_id: 'models', request: { subtype: 'initialize' } }
    child.stdin.write(`${JSON.stringify(request)}\n`)
  })
}

function answerWithUsage(request, response) {
  const chunks = []
  request.on('data', (chunk) => chunks.push(chunk))
  request.on('end', () => {
    // "/inputPerMtok/v1/messages?beta=true" gives the kind "inputPerMtok" and the rest
    // "/v1/messages"; what follows the question mark is ignored.
    const [, kind, rest] = /^\/(\w+)(\/[^?]*)/.exec(request.url) ?? []
    if (rest !== '/v1/messages') return response.writeHead(404).end('{}')
    const { model } = JSON.parse(Buffer.concat(chunks).toString())
    // All counters start at zero, and only the one of the asked kind is set.
    const usage = { input_tokens: 0, output_tokens: 0, ...USAGES[kind] }
    const message = { id: 'msg', type: 'message', role: 'assistant', model, content: [], stop_reason: null, usage }
    // The events of a streamed answer in the order the Messages API sends them, with "ok" as the
    // whole text.
    const events = [
      { type: 'message_start', message },
      { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
      { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'ok' } },
      { type: 'content_block_stop', index: 0 },
      { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage: { output_tokens: usage.output_tokens } },
      { type: 'message_stop' },
    ]
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.end(events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(''))
  })
}
