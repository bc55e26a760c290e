/*
 * Listens on the loopback address for the model requests of the app's agents, and either answers
 * them itself or sends them to a provider. A request is first admitted by its headers and caller,
 * then read whole, given its model and route, and adapted to where it goes. A decision that brings
 * a local handler ends with that handler; otherwise the request is forwarded, and its answer is
 * noted for the provider before it is passed back. One abort signal ties the client's connection
 * to all this work, so that a client that leaves stops it.
 */
import { randomUUID } from 'node:crypto'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import { GATEWAY_PROVIDER_ID, type WireProtocol, withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import { writeOwnerBoundaryPending } from '@marnu/model-bridges/anthropicToResponses/index'
import { adaptToMessagesUpstream, createToolUseIdRewrite } from '@marnu/model-bridges/compatibility/index'
import { sendJson } from '@marnu/model-bridges/shared/answers'
import { joinUpstreamAddress } from '@marnu/model-bridges/shared/upstreamAddress'
import type { BridgeLogger, JsonObject, LocalHandler, LocalHandlerContext } from '@marnu/model-bridges/types'
import { errorText } from '../foundation/errorCode'
import { listenOnFetchSafeLoopbackPort } from '../foundation/loopbackPort'
import type { Caller, Callers } from './callers'
import { isForeignClaudeModel } from './claudeCode'
import { answerFromElsewhere, isSomebodyElses, reachingOthers } from './elsewhere'
import { forwardedHeaders, passOn } from './forward'
import type { PutImagesInWords } from './imagesInWords'
import type { LimitEnds } from './limitEnds'
import { MAX_REQUEST_BYTES } from './limits'
import { type ErrorFacts, errorBody, isImageRequest, protocolOf } from './protocols'
import type { SendWithRecovery } from './proxyRecovery'
import { refusesLogin } from './refusals'
import { renewingKey } from './renewingKey'
import { collectRequestBody, RequestTooLargeError, readJsonBody } from './requestBody'
import { adaptCodexRequest, type Repaired, repairCodexRequest } from './routes/codexRequest'
import { type Decided, decideRoute, type WaysOut } from './routes/decide'
import { findModel } from './routes/providerRouting'
import { isCredentialHeader } from './routes/routeCredentials'
import { serveByGroup } from './standIns'
import { startingServer } from './startingServer'
import { createTranslatorFetch, type TranslatorFetchOptions } from './translatorFetch'
import type { ModelProxyOptions } from './types'
import { readRefusal, type SendUpstream, type UpstreamAnswer, UpstreamUnreachableError } from './upstream'

const HOST = '127.0.0.1'
/**
 * Only tells the Codex repairs which service they are for when the gateway serves Grok. The
 * request itself still goes to the gateway's address.
 */
const XAI_ADDRESS = 'https://api.x.ai/v1'

export interface ProxyServerOptions extends ModelProxyOptions {
  readonly callers: Callers
  readonly send: SendUpstream
  readonly sendWithRecovery: SendWithRecovery
  readonly normalizeImages: (body: JsonObject) => Promise<JsonObject>
  readonly putImagesInWords: PutImagesInWords
  readonly limitEnds: LimitEnds
  readonly log: BridgeLogger
}

export interface ProxyServer {
  readonly url: string
  close(): Promise<void>
}

interface ProxiedRequest {
  readonly reqId: string
  readonly caller: Caller
  readonly protocol: WireProtocol
  readonly req: IncomingMessage
  readonly res: ServerResponse
  /**
   * Kept beside the parsed body so that an unchanged request can go out byte for byte.
   */
  readonly bytes: Buffer
  /** What the bytes say; nothing when they aren't JSON. */
  readonly given: JsonObject | undefined
  /**
   * What is to be sent, perhaps with another model or other images than `given`. As long as both
   * are the same object, the request counts as unchanged.
   */
  readonly body: JsonObject | undefined
  readonly signal: AbortSignal
}

export async function startProxyServer(options: ProxyServerOptions): Promise<ProxyServer> {
  const { callers, log } = options
  // A request timeout of 0 turns off Node's limit on how long a request may take to arrive. Idle
  // connections stay open for two minutes, ready for an agent's next request.
  const server = http.createServer({ keepAliveTimeout: 120_000, requestTimeout: 0 })
  const port = await listenOnFetchSafeLoopbackPort(server, { host: HOST, log, name: 'anthropic-compat-proxy' })

  /** Only processes that the host has started know the address; a page in a browser gives itself away. */
  const admit = (req: IncomingMessage): Caller | undefined => {
    // The host must match to the letter, so "localhost" with the right port is turned away too.
    // The port is known only once the server listens, which is why this is defined after that.
    const { host, origin } = req.headers
    return host === `${HOST}:${port}` && origin === undefined ? callers.identify(req) : undefined
  }

  server.on('request', (req: IncomingMessage, res: ServerResponse) => {
    const caller = admit(req)
    if (!caller) {
      // Lets the unwanted body run off unread, as a paused request would keep its connection busy.
      req.resume()
      const message = 'this address serves only the agents of the app'
      return sendJson(res, 403, errorBody('anthropic-messages', { status: 403, type: 'permission_error', message }))
    }
    // The last resort. `answer` turns failures of its steps into error responses itself, so what
    // arrives here was thrown outside its try block or while it was refusing. The response may be
    // half written by then, so it is cut off.
    answer(caller, req, res, options).catch((error) => {
      log.error('a model request failed in the proxy', { err: errorText(error) })
      res.destroy()
    })
  })
  // No agent is told to open one, and those that try all the same go on without.
  server.on('upgrade', (req, socket) => {
    const status = admit(req) ? '426 Upgrade Required' : '403 Forbidden'
    // A socket error that nobody listens for would be thrown and could end the whole process.
    socket.on('error', () => socket.destroy())
    // A client that keeps its own end open would hold the connection for ever.
    socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`, () => socket.destroy())
  })
  return {
    url: `http://${HOST}:${port}`,
    close: () =>
      new Promise((resolve) => {
        // This stops new connections but calls back only when the open ones have ended. Closing
        // those right afterwards keeps a long stream from holding up the shutdown.
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

/**
 * Takes one request from its bytes to its answer. The steps build on each other: the body is
 * needed to find the caller's real route, the route to decide on an upstream, and the upstream to
 * know which images and tools have to change. `asking` is the caller as admitted; after the
 * grouping step only `caller` is right, since its route may be another one.
 */
async function answer(asking: Caller, req: IncomingMessage, res: ServerResponse, own: ProxyServerOptions) {
  const { log, accounts } = own
  const reqId = randomUUID()
  const protocol = protocolOf(asking.url, asking.agent)
  // Once the headers are out the status can't be changed any more, so a late failure writes
  // nothing here.
  const refuse = (facts: ErrorFacts, headers?: Record<string, string>) => {
    if (!res.headersSent && !res.destroyed) sendJson(res, facts.status, errorBody(protocol, facts), headers)
  }
  const gone = new AbortController()
  res.once('close', () => {
    // 'close' also follows a response that was written to its end, and then there is nothing to
    // abort.
    if (res.writableFinished) return
    const path = asking.url.split('?', 1)[0]
    log.info('client disconnected mid-response — aborting upstream request', { reqId, method: req.method, path })
    gone.abort(new Error('client aborted before response completed'))
  })
  const { signal } = gone
  try {
    if (req.method === 'HEAD' && asking.url === '/') return void res.writeHead(200).end()
    const bytes = await collectRequestBody(req, MAX_REQUEST_BYTES)
    // Image requests stay unparsed. With no body on either side they count as unchanged in
    // `forward` and go out as they came.
    const given = isImageRequest(asking.url) ? undefined : readJsonBody(bytes, req.headers)
    const asked = {
      ...(given ? onItsWay(given, asking, own) : { caller: asking, body: given }),
      send: reachingOthers(own.send, asking, own.providers),
    }
    const { caller, body: named, send } = await serveByGroup(asked, own.providers.groups)
    const options = { ...own, send: own.limitEnds.watch(send, caller, res) }
    if (isSomebodyElses(caller)) {
      const body = named && (await own.normalizeImages(named))
      return await answerFromElsewhere({ reqId, caller, protocol, req, res, body, signal }, options)
    }
    const decision = await decide({ reqId, caller, protocol, body: named, res }, options, own.send)
    const { upstreamBase } = decision
    // Images are prepared only if the decision names an upstream base.
    const normalized = named && upstreamBase ? await own.normalizeImages(named) : named
    // A function and not a value, because the owner can change during the awaits between its two
    // calls.
    const hasOwnerLeft = () =>
      accounts.isAppSessionBoundaryPending() || !accounts.isOwnerScopeCurrent(caller.ownerScope)
    const { withoutImages } = decision
    const isCodexTurn = caller.agent === 'codex' && protocol === 'openai-responses' && upstreamBase
    const adapted =
      normalized && isCodexTurn
        ? adaptCodexRequest(normalized, { address: upstreamBase, model: decision.model })
        : normalized
    // The owner is checked before the images are put in words, so that nothing is started for
    // somebody who has left, and again afterwards because that step takes time.
    const needsWords = adapted && withoutImages && !hasOwnerLeft()
    const body = needsWords ? await options.putImagesInWords(adapted, withoutImages, signal) : adapted
    if (hasOwnerLeft()) return writeOwnerBoundaryPending(res, undefined)
    // Only an explicit false refuses. A decision without this check is taken as still valid.
    if (decision.dispatchGenerationValid?.() === false) {
      const message = 'the provider changed while the request was on its way'
      return refuse({ status: 503, type: 'proxy_error', message }, { 'retry-after': '1' })
    }
    if (decision.localHandler)
      return await runLocalHandler(
        decision.localHandler,
        { reqId, method: req.method ?? 'GET', url: caller.url, headers: req.headers, body, res, signal },
        log,
      )
    await forward({ reqId, caller, protocol, req, res, bytes, given, body, signal }, decision, options)
  } catch (error) {
    if (signal.aborted) return
    if (error instanceof RequestTooLargeError) {
      const limit = `${MAX_REQUEST_BYTES / 1024 / 1024} MB`
      // The rest of the upload is never read, so the connection has to go, but only after the 413
      // has been written. Destroying it at once could cost the client the answer.
      res.once('finish', () => req.destroy())
      return refuse({ status: 413, type: 'request_too_large', message: `the request is larger than ${limit}` })
    }
    if (error instanceof UpstreamUnreachableError) return refuse(error.facts)
    log.error('a model request failed in the proxy', { reqId, err: errorText(error) })
    refuse({ status: 502, type: 'proxy_error', message: errorText(error) })
  }
}

/**
 * Agents ask for models that the session's provider doesn't have: the session's own stands for them, unless they were
 * offered with a provider of their own.
 */
function onItsWay(body: JsonObject, caller: Caller, { catalog }: ProxyServerOptions) {
  const { agent, startModels, subagentModels, route } = caller
  const asked = typeof body.model === 'string' ? withoutContextMark(body.model) : ''
  const provider = catalog.getActiveCatalog().providers.find(({ id }) => id === route.providerId)
  const unchanged = { caller, body }
  // What the session's provider has itself is left alone, and so is everything when that provider
  // isn't in the catalog.
  if (!provider || asked === withoutContextMark(route.model) || findModel(provider, agent, asked)) return unchanged
  // Start models come first: one that is also listed for subagents stays with the session's
  // provider and gets the session's model below.
  const providerId = startModels.includes(asked) ? undefined : subagentModels?.get(asked)
  if (providerId) return { caller: { ...caller, route: { providerId, model: asked } }, body }
  // Codex offers its agent all models of OpenAI for subagents, whoever serves the session.
  const isForeign = agent === 'codex' || (agent === 'claude-code' && isForeignClaudeModel(asked, provider))
  // Example: Codex, in a session with model A, asks for B, which the provider lacks and no
  // subagent list names. The body then goes on with A. Other agents keep B unless it was a start
  // model or a foreign Claude model, so the routing can still refuse it by name.
  return isForeign || startModels.includes(asked) ? { caller, body: { ...body, model: route.model } } : unchanged
}

function decide(
  { reqId, caller, protocol, body, res }: Pick<ProxiedRequest, 'reqId' | 'caller' | 'protocol' | 'body' | 'res'>,
  options: ProxyServerOptions,
  /** For what is asked beside the request itself: its limits say nothing of the session's model. */
  sendBeside: SendUpstream,
): Promise<Decided> {
  const { agent, url, route } = caller
  const { accounts, providers, catalog, send, log } = options
  // The provider is known only once the route is decided, so the routing gets a function that
  // builds both ways out for it. The plain one sends once through `sendBeside`, the other can send
  // a changed body again.
  const fetchFor = (providerId: string): WaysOut => {
    const onAnswer: TranslatorFetchOptions['onAnswer'] = (answer, headers) =>
      noteAnswer({ providerId, caller, res }, answer, headers, options)
    const model = String(body?.model ?? '')
    const reaching = (way: SendUpstream) =>
      renewingKey(startingServer(way, { providerId, modelId: model }, providers), providerId, providers)
    const sendThere = reaching(send)
    const sendAgain: SendUpstream = (address, init) => {
      // The protocol is read from the address, since a translated request may speak another one
      // upstream than the agent did with the proxy.
      const spoken = protocolOf(new URL(address).pathname, agent)
      const raw = Buffer.from(init.body ?? '')
      const request = { protocol: spoken, reqId, sessionId: caller.sessionId, model }
      return options.sendWithRecovery((changed) => sendThere(address, { ...init, body: changed }), raw, request)
    }
    return {
      plain: createTranslatorFetch({
        reqId,
        send: reaching(sendBeside),
        onAnswer,
      }),
      recovering: createTranslatorFetch({ reqId, send: sendAgain, onAnswer }),
    }
  }
  return decideRoute({ agent, url, protocol, body, session: route }, { accounts, providers, catalog, fetchFor, log })
}

interface Answered {
  readonly providerId: string | undefined
  readonly caller: Caller
  readonly res: ServerResponse
}

/**
 * Tells the provider service how a login or an upstream fared. Callers must go on with the
 * returned answer and not the one they passed in: the body of an error is read here, and `unread`
 * stands for it afterwards. A redirect status is neither a success nor an error and goes back
 * untouched.
 */
async function noteAnswer(
  { providerId, caller, res }: Answered,
  answer: UpstreamAnswer,
  headers: Readonly<Record<string, string>>,
  { providers }: ProxyServerOptions,
): Promise<UpstreamAnswer> {
  const { status } = answer
  // Who may not make images can still work with the models.
  if (caller.isAppsOwn || isImageRequest(caller.url)) return answer
  if (status < 300 && providerId) providers.reportLoginAccepted(providerId)
  if (status < 400) return answer
  // Claude Code would try ten times: it takes its credential for a login that somebody may renew.
  if ((status === 401 || status === 403) && !res.headersSent) res.setHeader('x-should-retry', 'false')
  const { text, unread } = await readRefusal(answer)
  // The status alone doesn't settle it, so the text is looked at too. Either a refused login is
  // reported or an upstream error, never both.
  if (providerId && refusesLogin(status, text)) {
    providers.reportLoginRefused(providerId, caller.agent, { status, headers })
  } else if (providerId) providers.reportProviderUpstreamError(providerId, caller.agent, { status, bodyText: text })
  return unread
}

async function forward(
  { reqId, caller, protocol, req, res, bytes, given, body, signal }: ProxiedRequest,
  decision: Decided,
  options: ProxyServerOptions,
): Promise<void> {
  const { upstreamOverride = '', pathOverride = caller.url, headerOverride = {}, providerId, upstreamModel } = decision
  const address = joinUpstreamAddress(upstreamOverride, pathOverride, {
    invalidPath: 'selected request path invalid',
    sharesVersion: true,
  })
  // This makes a new object even if the name stays the same, so the body is then written anew.
  const named = body && upstreamModel && body.model ? { ...body, model: upstreamModel } : body
  const repaired = repairFor({ reqId, caller, protocol }, named, address, decision)
  // Compares identity, not content. Every step before this must return a new object for a change;
  // one that altered `given` in place would see its change lost, because the original bytes would
  // be sent.
  const isUnchanged = repaired.body === given
  // Some APIs ask for a stream in the path and not in the body, as in ":streamGenerateContent".
  const wantsStream = body?.stream === true || /:stream\w+/i.test(caller.url)

  // Names the agent's headers that must not go on. Its content-length, for one, would be wrong as
  // soon as the body is rewritten.
  const isReplaced = (name: string) =>
    isCredentialHeader(name) ||
    name in headerOverride ||
    // Repairs and errors are read here, so nothing may come compressed.
    /^(host|content-length|expect|accept-encoding)$/.test(name)
  const headers = { ...forwardedHeaders(req.headers, isReplaced), ...headerOverride }
  const method = req.method ?? 'GET'
  const { sessionId } = caller
  const model = String(body?.model ?? '')
  const sendThere = renewingKey(
    startingServer(options.send, { providerId, modelId: model }, options.providers),
    providerId,
    options.providers,
  )
  // Recovery may call this more than once, with other bytes each time. Empty bytes, as of a GET,
  // are sent as no body at all.
  const send = (raw: Uint8Array) =>
    sendThere(address, { reqId, method, headers, body: raw.byteLength ? raw : undefined, signal })
  const raw = isUnchanged ? bytes : Buffer.from(JSON.stringify(repaired.body))
  const answered = await options.sendWithRecovery(send, raw, { protocol, reqId, sessionId, model })
  // Sees only the answer that recovery settled on, so a failure that a second try has mended isn't
  // reported from here.
  const upstream = await noteAnswer({ providerId, caller, res }, answered, headerOverride, options)
  await passOn(upstream, res, {
    reqId,
    address,
    protocol,
    wantsStream,
    rewrite: repaired.rewrite,
    restore: repaired.restore,
    log: options.log,
  })
}

/**
 * Adapts the body to the upstream and returns what has to be done to the answer in turn. Messages
 * requests and Codex turns have repairs of their own; any other body is returned as the same
 * object, which lets `forward` keep the original bytes.
 */
function repairFor(
  { reqId, caller, protocol }: Pick<ProxiedRequest, 'reqId' | 'caller' | 'protocol'>,
  body: JsonObject | undefined,
  address: string,
  { takesCustomTools, authMode = 'key', model, providerId }: Decided,
): Partial<Repaired> {
  if (!body) return { body }
  if (protocol === 'anthropic-messages') {
    return { body: adaptToMessagesUpstream(body, address), rewrite: createToolUseIdRewrite(body, reqId) }
  }
  const isCodexTurn = caller.agent === 'codex' && protocol === 'openai-responses'
  // The gateway hands requests for Grok on as they are.
  const isGrok = providerId === GATEWAY_PROVIDER_ID && /^x-ai\/grok/i.test(String(body.model))
  return isCodexTurn
    ? repairCodexRequest(body, {
        address: isGrok ? XAI_ADDRESS : address,
        authMode,
        model,
        takesCustomTools: takesCustomTools !== false,
      })
    : { body }
}

/**
 * Runs a handler that writes the response itself, and sees to it that the agent isn't left waiting
 * if the handler throws or returns without ending it.
 */
async function runLocalHandler(handler: LocalHandler, context: LocalHandlerContext, log: BridgeLogger): Promise<void> {
  const { res, reqId, signal } = context
  const fail = (message: string) => {
    // With the headers out, an error can only be shown by breaking the connection; a normal end
    // would make the partial answer look complete.
    if (res.headersSent) res.destroy()
    else sendJson(res, 502, { error: { type: 'proxy_error', message } })
  }
  try {
    await handler(context)
  } catch (error) {
    // The client has gone, so there is nobody to tell and nothing worth a warning.
    if (signal.aborted) return
    log.warn('local handler failed', { reqId, err: errorText(error) })
    return fail(`local handler failed: ${errorText(error)}`)
  }
  if (res.writableEnded || res.destroyed) return
  log.warn('local handler resolved without ending response; closing defensively', { reqId })
  if (res.headersSent) res.end()
  else fail('local handler produced no response')
}
