import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { type Protocol, readRequest, type ScriptedRequest } from './modelRequests'
import { writeAnswer } from './modelStreams'

/** One answer of the scripted model, the same for every protocol. */
export interface Answer {
  readonly thinking?: string
  /** A list is streamed piece by piece. */
  readonly text?: string | readonly string[]
  readonly toolCalls?: readonly { readonly name: string; readonly input: Readonly<Record<string, unknown>> }[]
  /** How much of its context the model says the request fills. */
  readonly inputTokens?: number
  /** Between the pieces of the stream. */
  readonly delayMs?: number
  /** The answer is all said before, but ends only then: what is to happen during a turn takes as long as it takes. */
  readonly until?: () => boolean
  /** Refuses the request instead of answering. */
  readonly status?: number
  readonly error?: string
  /** What else the provider says of the error, such as its type and code. */
  readonly errorAbout?: Readonly<Record<string, string>>
  readonly headers?: Readonly<Record<string, string>>
  /** Breaks the connection off after so many pieces. */
  readonly breakAfter?: number
  /** Reports an error inside the stream after so many pieces. */
  readonly errorAfter?: number
}

/** The first rule that fits a request answers it. */
export interface Rule {
  /** Found in the text of the last user message. */
  readonly user?: string | RegExp
  /** Found in the tool results that came with the request. */
  readonly toolResult?: string | RegExp
  readonly model?: string | RegExp
  /** Asks the whole request. */
  readonly when?: (request: ScriptedRequest) => boolean
  /** The rule serves only so many requests. */
  readonly times?: number
  readonly answer: Answer | ((request: ScriptedRequest) => Answer)
}

export interface ModelServer {
  readonly url: string
  readonly port: number
  /** Every model request so far, oldest first. */
  readonly requests: ScriptedRequest[]
  /** Puts rules in front of the others. */
  script(...rules: readonly Rule[]): void
  close(): Promise<void>
}

/**
 * A model on loopback that speaks Anthropic Messages, OpenAI Responses, Chat Completions and the Gemini API, and says
 * what its rules say. Requests that no rule fits get the text "ok".
 */
export async function modelServer(
  rules: readonly Rule[] = [],
  options: { models?: readonly string[] } = {},
): Promise<ModelServer> {
  let script = rules.map((rule) => ({ rule, left: rule.times ?? Number.POSITIVE_INFINITY }))
  const requests: ScriptedRequest[] = []
  const models = options.models ?? ['scripted-model']

  const server = http.createServer(async (req, res) => {
    const chunks: Buffer[] = []
    for await (const chunk of req) chunks.push(chunk as Buffer)
    const url = new URL(req.url ?? '/', 'http://model')
    if (req.method === 'GET' && /\/models\/?$/.test(url.pathname)) {
      return sendJson(res, 200, {
        object: 'list',
        data: models.map((id) => ({ id, object: 'model', display_name: id })),
      })
    }
    if (url.pathname.endsWith('/count_tokens')) return sendJson(res, 200, { input_tokens: 42 })
    const protocol = protocolOf(url.pathname)
    if (!protocol || req.method !== 'POST')
      return sendJson(res, 404, { error: { message: `nothing at ${url.pathname}` } })
    const request = readRequest(protocol, JSON.parse(Buffer.concat(chunks).toString('utf8')), req.headers, url)
    requests.push(request)
    const match = script.find(({ rule, left }) => left > 0 && fits(rule, request))
    if (match) match.left -= 1
    const answer = match?.rule.answer ?? { text: 'ok' }
    await writeAnswer(request, typeof answer === 'function' ? answer(request) : answer, res, wait)
  })
  server.keepAliveTimeout = 1000
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return {
    url: `http://127.0.0.1:${port}`,
    port,
    requests,
    script(...more) {
      script = [...more.map((rule) => ({ rule, left: rule.times ?? Number.POSITIVE_INFINITY })), ...script]
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

function protocolOf(path: string): Protocol | undefined {
  if (path.endsWith('/messages')) return 'anthropic-messages'
  if (path.endsWith('/responses')) return 'openai-responses'
  if (path.endsWith('/chat/completions')) return 'openai-chat'
  if (/:(stream)?generateContent$/i.test(path)) return 'google-generative-ai'
  return undefined
}

function fits(rule: Rule, request: ScriptedRequest): boolean {
  const has = (wanted: string | RegExp | undefined, text: string) =>
    wanted === undefined || (typeof wanted === 'string' ? text.includes(wanted) : wanted.test(text))
  return (
    has(rule.user, request.userText) &&
    has(rule.toolResult, request.toolResults.join('\n')) &&
    has(rule.model, request.model) &&
    (rule.toolResult === undefined
      ? rule.user === undefined || request.toolResults.length === 0
      : request.toolResults.length > 0) &&
    (rule.when?.(request) ?? true)
  )
}

function sendJson(res: http.ServerResponse, status: number, body: unknown) {
  res.writeHead(status, { 'content-type': 'application/json' })
  res.end(JSON.stringify(body))
}
