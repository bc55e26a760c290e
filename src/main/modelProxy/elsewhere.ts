import type { IncomingMessage, ServerResponse } from 'node:http'
import { shareIdOf } from '@marnu/maker-shared/channels/providerShares'
import { readDeviceMember } from '@marnu/maker-shared/deviceMembers'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { sendJson } from '@marnu/model-bridges/shared/answers'
import type { BridgeLogger, JsonObject } from '@marnu/model-bridges/types'
import { errorText } from '../foundation/errorCode'
import { type Caller, decodedPart } from './callers'
import { forwardedHeaders, passOn } from './forward'
import { errorBody } from './protocols'
import { isCredentialHeader } from './routes/routeCredentials'
import type { ModelProxyOptions } from './types'
import type { SendUpstream } from './upstream'

/** Where requests for providers on other computers seem to go. No server has such a name. */
const SHARED = 'https://shared.invalid/'

/** Whether another computer answers for the provider, be it one of the account or somebody else's. */
export const isSomebodyElses = ({ route: { providerId } }: Pick<Caller, 'route'>): boolean =>
  readDeviceMember(providerId ?? '') !== undefined || shareIdOf(providerId ?? '') !== undefined

/** Also reaches the computers that answer for others' providers. */
export function reachingOthers(
  send: SendUpstream,
  { agent, sessionId }: Caller,
  { groups, answerElsewhere }: Pick<ModelProxyOptions['providers'], 'groups' | 'answerElsewhere'>,
): SendUpstream {
  return async (address, init) => {
    if (!address.startsWith(SHARED)) return send(address, init)
    const [, id = '', path = ''] = /^([^/]*)(.*)$/s.exec(address.slice(SHARED.length)) ?? []
    const { headers, body = '', signal } = init
    const request = { agent, sessionId, providerId: decodedPart(id) ?? '', path, headers }
    const ask = shareIdOf(request.providerId) === undefined ? groups.answer : answerElsewhere.call
    const json = typeof body === 'string' ? body : Buffer.from(body).toString('utf8')
    const answer = await ask({ ...request, body: json }, signal)
    // The other computer sends none of its credentials, and its answer ends with the request.
    return { ...answer, hideCredentials: (text) => text, discard() {} }
  }
}

interface Asked {
  readonly reqId: string
  readonly caller: Caller
  readonly protocol: WireProtocol
  readonly req: IncomingMessage
  readonly res: ServerResponse
  readonly body: JsonObject | undefined
  readonly signal: AbortSignal
}

/** Has the request answered as the agent has made it: the other computer puts it into the words of its provider. */
export async function answerFromElsewhere(
  { reqId, caller, protocol, req, res, body, signal }: Asked,
  { accounts, send, log }: Pick<ModelProxyOptions, 'accounts'> & { readonly send: SendUpstream; log: BridgeLogger },
): Promise<void> {
  const refuse = (message: string) => {
    // Agents try again after a 5xx, which would only hide the reason for a while.
    const facts = { status: 400, type: 'invalid_request_error', code: 'provider_unavailable', message }
    sendJson(res, facts.status, errorBody(protocol, facts))
  }
  if (accounts.isAppSessionBoundaryPending() || !accounts.isOwnerScopeCurrent(caller.ownerScope)) {
    return refuse('the account has changed')
  }
  if (!body) return refuse('nothing but models is shared')
  // What names the agent here is nothing for others.
  const headers = forwardedHeaders(
    req.headers,
    (name) => isCredentialHeader(name) || /^(host|content-(?:length|encoding)|accept-encoding)$/.test(name),
  )
  const address = SHARED + encodeURIComponent(caller.route.providerId ?? '') + caller.url
  try {
    const answer = await send(address, { reqId, method: 'POST', headers, body: JSON.stringify(body), signal })
    await passOn(answer, res, {
      ...{ reqId, address, protocol, log, wantsStream: body.stream === true || /:stream\w+/i.test(caller.url) },
      ...{ rewrite: undefined, restore: undefined },
    })
  } catch (error) {
    if (signal.aborted) return
    log.info('another computer has not answered', { reqId, err: errorText(error) })
    if (res.headersSent) res.destroy()
    else refuse(errorText(error))
  }
}
