/*
 * Streams generated answers to a client, directly and through the proxy, and prints speed, delay,
 * memory growth and failures. This module runs in three threads: the main one holds the proxy and
 * gives orders, and two workers each start a server and a reader, though one is used for its
 * server and the other for its reader. The plan of a stream travels inside the prompt, so the
 * upstream can still find it after the proxy has translated the request. Delays come from time
 * stamps written into the words.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { isMainThread, parentPort, Worker } from 'node:worker_threads'
import type { CatalogModel, CatalogProvider, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { createParser } from 'eventsource-parser'
import { createModelProxy } from '../src/main/modelProxy'
import { optionsFor } from '../src/main/modelProxy/testOptions'
import { median, printFigure } from './support/figure'

// What the way through the model proxy costs against the same client on the upstream directly. Upstream and client have
// threads of their own, as they are processes of their own in real life.

interface Measured {
  /**
   * From before the first request until the last stream has ended or failed.
   */
  readonly ms: number
  /**
   * Counts characters of the decoded text, which are as many as the bytes while the text is ASCII.
   * Streams that failed add nothing.
   */
  readonly bytes: number
  /** The median time from the upstream's write to the client's read. */
  readonly latencyMs: number
  /**
   * Streams that broke off, met an error or ended without a closing event.
   */
  readonly failures: number
}

/**
 * Goes to the client thread through postMessage, so it may hold nothing but data that can be
 * cloned; a function in it would make the call throw.
 */
interface Order {
  readonly address: string
  readonly headers: Readonly<Record<string, string>>
  readonly body: object
  readonly streams: number
}

async function measure() {
  const [upstream, client] = await Promise.all([startThread(), startThread()])
  const address = `http://127.0.0.1:${upstream.port}`
  const options = optionsOf(address)
  const proxy = createModelProxy(options)
  // Answers carry no mark of the order they belong to, so orders must be given one at a time: with
  // two under way, the first answer would resolve both promises.
  const ask = async (order: Order): Promise<Measured> => {
    const answered = new Promise<Measured>((resolve) => client.thread.once('message', resolve))
    client.thread.postMessage(order)
    return answered
  }
  // The prepared session is released after the client has read the whole answer, since the stream
  // runs through the address that the session was given.
  const through = async (providerId: WireProtocol, plan: Plan, streams = 1) => {
    const { env, release } = await proxy.prepareClaudeCode({ sessionId: 'bench', providerId, model: 'bench' })
    const measured = await ask(orderFor(`${env.ANTHROPIC_BASE_URL}/v1/messages`, plan, streams))
    release()
    return measured
  }
  // Here the address and the token come from the config instead of the environment. The first
  // provider entry is taken whatever its key is, and its token has to go along as a bearer header.
  const throughAsCodex = async (providerId: WireProtocol, plan: Plan) => {
    const { config, release } = await proxy.prepareCodex({ sessionId: 'bench', providerId, model: 'bench' })
    const providers = config.model_providers as Record<string, { base_url: string; experimental_bearer_token: string }>
    const [entry] = Object.values(providers)
    const order = orderFor(`${entry?.base_url}/responses`, plan, 1)
    const authorization = `Bearer ${entry?.experimental_bearer_token}`
    const measured = await ask({ ...order, headers: { ...order.headers, authorization } })
    release()
    return measured
  }
  const direct = (plan: Plan, protocol: 'messages' | 'responses' | 'chat/completions' = 'messages') =>
    ask(orderFor(`${address}/v1/${protocol}`, plan, 1))

  try {
    const long = { events: 300_000, pauseMs: 0 }
    // The protocol of the direct way matches that of the provider, so the upstream writes the same
    // kind of stream both times and the ratio shows what the proxy adds. Each of the six ways gets
    // five rounds.
    for (const [name, way, provider, protocol, ratioAtLeast] of [
      ['Claude Code on Messages', through, 'anthropic-messages', 'messages', 0.9],
      ['Claude Code on Responses', through, 'openai-responses', 'responses', 0.7],
      ['Claude Code on Chat Completions', through, 'openai-chat', 'chat/completions', 0.7],
      ['Codex on Responses, repaired', throughAsCodex, 'openai-responses', 'responses', 0.7],
      ['Codex on Messages', throughAsCodex, 'anthropic-messages', 'messages', 0.7],
      ['Codex on Chat Completions', throughAsCodex, 'openai-chat', 'chat/completions', 0.7],
    ] as const) {
      const rounds: { theirs: number; ours: number }[] = []
      for (let round = 0; round < 5; round++) {
        rounds.push({ theirs: (await direct(long, protocol)).ms, ours: (await way(provider, long)).ms })
      }
      // Both ways of a round ran next to each other, so the one in the middle says most on a busy computer.
      const [, ...warm] = rounds
      // The first round is dropped as a warm-up. Of the four others, sorted by theirs / ours,
      // index 2 is taken: with 0.80, 0.85, 0.90 and 0.95 that is the round with 0.90. Both printed
      // speeds come from this one round.
      const middle = warm.sort((a, b) => a.theirs / a.ours - b.theirs / b.ours)[Math.floor(warm.length / 2)]
      if (!middle) throw new Error('nothing was measured')
      const { ours, theirs } = middle
      printFigure(`long stream, ${name}, events per ms`, long.events / ours, long.events / theirs, { ratioAtLeast })
    }

    // The pause after each event keeps queues from forming, so the delay shows the handling of a
    // single event and not the time spent waiting behind others.
    const slow = { events: 1000, pauseMs: 2 }
    for (const [name, provider, protocol] of [
      ['pass on', 'anthropic-messages', 'messages'],
      ['translate', 'openai-chat', 'chat/completions'],
    ] as const) {
      const theirs = (await direct(slow, protocol)).latencyMs
      printFigure(`time to ${name} an event, ms`, (await through(provider, slow)).latencyMs, theirs, { above: 0.3 })
    }

    // Sampling has to begin before the stream does, because the growth is measured against the
    // first third of the samples.
    const memory = sampleMemory()
    const { bytes } = await through('anthropic-messages', { events: 800_000, pauseMs: 0 })
    printFigure(`memory over a stream of ${Math.round(bytes / 1e6)} MB, growth in MB`, memory(), undefined, {
      atMost: 10,
    })

    const { failures } = await through('anthropic-messages', { events: 500, pauseMs: 2 }, 200)
    printFigure('200 streams at once, failures', failures, undefined, { atMost: 0 })
  } finally {
    await proxy.dispose()
    options.network.dispose()
    await Promise.all([upstream.thread.terminate(), client.thread.terminate()])
  }
}

async function startThread() {
  // The worker loads this same module and takes the other branch at its end. Its first message is
  // the port, which must be consumed here before ask listens for results.
  const thread = new Worker(new URL(import.meta.url))
  const port = await new Promise<number>((resolve) => thread.once('message', resolve))
  return { thread, port }
}

interface Plan {
  readonly events: number
  readonly pauseMs: number
}

/**
 * The plan is turned into JSON as a string and then again as part of the body, so its quotes reach
 * the upstream escaped: {\"events\":1000,\"pauseMs\":2}. The path decides where the prompt goes,
 * into input for Responses and into messages otherwise.
 */
const orderFor = (address: string, plan: Plan, streams: number): Order => ({
  address,
  headers: { 'content-type': 'application/json' },
  body: {
    model: 'bench',
    stream: true,
    ...(address.endsWith('/responses')
      ? { input: JSON.stringify(plan) }
      : { max_tokens: 1, messages: [{ role: 'user', content: JSON.stringify(plan) }] }),
  },
  streams,
})

/**
 * Offers one provider per wire protocol and uses the protocol's name as its id, which is why
 * callers can pass a WireProtocol as providerId. All of them lead to the same upstream.
 */
function optionsOf(address: string) {
  const model: CatalogModel = { id: 'bench', name: 'bench', efforts: [] }
  const routingTo = (wireProtocol: WireProtocol) =>
    ({ upstream: `${address}/v1`, authStrategy: 'api-key-header', wireProtocol }) as const
  const provider = (wireProtocol: WireProtocol): CatalogProvider => ({
    id: wireProtocol,
    name: wireProtocol,
    source: 'user',
    agents: ['claude-code', 'codex'],
    auth: { method: 'apiKey' },
    routing: { 'claude-code': routingTo(wireProtocol), codex: routingTo(wireProtocol) },
    models: { 'claude-code': [model], codex: [model] },
  })
  const protocols = ['anthropic-messages', 'openai-responses', 'openai-chat'] as const
  return optionsFor(protocols.map(provider))
}

/**
 * In milliseconds from the monotonic clock of the system, which is the same for all threads.
 * performance.now() would not do, as a worker counts from its own start.
 */
const now = () => Number(process.hrtime.bigint()) / 1e6

/** Streams as many words as the plan in the request says, each with the time at which it was written. */
async function startUpstream(): Promise<number> {
  const server = http.createServer(async (req, res) => {
    let text = ''
    for await (const chunk of req) text += chunk
    // Searches the raw body, so it works for whichever protocol the request arrives in. It relies
    // on the escaped quotes and on events standing before pauseMs, as the plans here are written.
    const planned = /\{\\"events\\":(\d+),\\"pauseMs\\":(\d+)\}/.exec(text)
    const [events, pauseMs] = [Number(planned?.[1]), Number(planned?.[2])]
    // The last part of the path, without its query, picks the format: /v1/chat/completions gives
    // completions, and thereby chat. An unknown path gets the Messages format.
    const { begin, word, end } = STREAMS[req.url?.split('/').at(-1)?.split('?')[0] ?? ''] ?? messages
    res.writeHead(200, { 'content-type': 'text/event-stream' })
    res.write(begin)
    // Stops writing when the client has gone. If no plan was found, events is NaN, the comparison
    // is false, and the answer has a beginning and an end but no words.
    for (let sent = 0; sent < events && !res.destroyed; sent++) {
      // The stamp is taken right before the write and set between two @ signs, by which the reader
      // finds it again. Without a pause, a full buffer is waited out until drain, so a slow reader
      // doesn't make the upstream hoard the stream.
      const hasRoom = res.write(word(`@${now().toFixed(3)}@ and a few words`))
      if (pauseMs) await new Promise((resolve) => setTimeout(resolve, pauseMs))
      else if (!hasRoom) await new Promise((resolve) => res.once('drain', resolve))
    }
    res.end(end)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}

/**
 * One server-sent event, ended by the blank line. Data with a type also gets an event line of that
 * name; the chunks of Chat Completions have no type and consist of the data line alone.
 */
const event = (data: { type?: string; [field: string]: unknown }) =>
  `${data.type ? `event: ${data.type}\n` : ''}data: ${JSON.stringify(data)}\n\n`

const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 }
const message = { id: 'm', type: 'message', role: 'assistant', model: 'bench', content: [], usage }
const messages = {
  begin:
    event({ type: 'message_start', message }) +
    event({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } }),
  word: (text: string) => event({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }),
  end:
    event({ type: 'content_block_stop', index: 0 }) +
    event({ type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage }) +
    event({ type: 'message_stop' }),
}
const item = { id: 'msg_1', type: 'message', role: 'assistant', status: 'in_progress', content: [] }
const at = { item_id: 'msg_1', output_index: 0, content_index: 0 }
const responses = {
  begin:
    event({ type: 'response.created', response: { id: 'r', status: 'in_progress', output: [] } }) +
    event({ type: 'response.output_item.added', output_index: 0, item }) +
    event({ type: 'response.content_part.added', ...at, part: { type: 'output_text', text: '', annotations: [] } }),
  word: (delta: string) => event({ type: 'response.output_text.delta', ...at, delta }),
  end:
    event({ type: 'response.output_item.done', output_index: 0, item: { ...item, status: 'completed' } }) +
    event({ type: 'response.completed', response: { id: 'r', status: 'completed', output: [], usage } }),
}
const chunk = (delta: object, finish_reason: string | null = null) =>
  event({ id: 'c', object: 'chat.completion.chunk', model: 'bench', choices: [{ index: 0, delta, finish_reason }] })
const chat = {
  begin: chunk({ role: 'assistant', content: '' }),
  word: (content: string) => chunk({ content }),
  end: `${chunk({}, 'stop')}data: [DONE]\n\n`,
}
/**
 * Keyed by the last part of the request's path, hence completions and not chat.
 */
const STREAMS: Readonly<Record<string, typeof messages>> = { messages, responses, completions: chat }

/** Reads answers as an agent does: every event is parsed. */
async function read({ address, headers, body, streams }: Order): Promise<Measured> {
  const latencies: number[] = []
  const started = now()
  const one = () =>
    new Promise<number>((resolve, reject) => {
      // Without an agent each request opens a connection of its own, so 200 streams are 200
      // connections and none waits for another or reuses a warm one.
      const req = http.request(address, { method: 'POST', headers, agent: false }, (res) => {
        let bytes = 0
        let last = ''
        let arrived = 0
        const parser = createParser({
          onEvent({ data }) {
            if (data !== '[DONE]') JSON.parse(data)
            // Closing events repeat the whole text.
            const written = data.length < 1000 && /@([\d.]+)@/.exec(data)?.[1]
            if (written) latencies.push(arrived - Number(written))
            last = data
          },
        })
        res.setEncoding('utf8')
        res.on('data', (text: string) => {
          // Taken once per piece of text and before parsing, so the parser's work on earlier
          // events of the same piece isn't counted as delay. Events that arrive together share
          // this time.
          arrived = now()
          bytes += text.length
          parser.feed(text)
        })
        res.on('error', reject)
        // An answer counts as whole if its last event is a closing one, so a stream that was cut
        // off cleanly is still a failure. The first 100 characters suffice, since the type stands
        // at the front.
        res.on('end', () =>
          /message_stop|response.completed|DONE/.test(last.slice(0, 100))
            ? resolve(bytes)
            : reject(new Error(`ended with ${last}`)),
        )
      })
      req.on('error', reject)
      req.end(JSON.stringify(body))
    })
  // Waits for all streams even when some fail, so that failures can be counted: with 200 streams
  // and 197 whole ones the result is 3.
  const outcomes = await Promise.allSettled(Array.from({ length: streams }, one))
  const whole = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
  return {
    ms: now() - started,
    bytes: whole.reduce((sum, bytes) => sum + bytes, 0),
    latencyMs: median(latencies),
    failures: streams - whole.length,
  }
}

/** Watches the proxy's own thread; the answer says how much more it used towards the end than at the beginning. */
function sampleMemory(): () => number {
  const samples: number[] = []
  const timer = setInterval(() => {
    // Exists just when Node is started with --expose-gc. Without it the samples also contain
    // garbage that has not been collected yet.
    global.gc?.()
    const { heapUsed, external } = process.memoryUsage()
    samples.push((heapUsed + external) / 1e6)
  }, 100)
  // Compares medians of the two outer thirds, so a single peak has little weight: of 30 samples,
  // the first 10 are set against the last 10. The timer is stopped here, and until then it keeps
  // the process alive.
  return () => {
    clearInterval(timer)
    const third = Math.ceil(samples.length / 3)
    return median(samples.slice(-third)) - median(samples.slice(0, third))
  }
}

// Both workers end up in the other branch and serve as upstream and as client alike; which part is
// used is decided by the main thread.
if (isMainThread) await measure()
else {
  const port = await startUpstream()
  parentPort?.on('message', async (order: Order) => parentPort?.postMessage(await read(order)))
  parentPort?.postMessage(port)
}
