/*
 * Learns from the text of a refusal. The body goes out, and when a 400 or 422 comes back whose
 * text matches one of the protocol's rules, that rule strips the body and the loop sends the rest.
 * One request can pass through several rules, one for each refusal. All calls of the function that
 * `createRecovery` returns share one map, so what a session's request learned shapes its later
 * ones for as long as that function lives.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import {
  createAnthropicEffortCompatibilityRule,
  createEncryptedContentRecoveryRule,
  createImageInputRecoveryRule,
  createMessagesHistoryRules,
  createRefusedFieldRules,
  createVllmResponsesCompatibilityRule,
  createXaiModelInputRecoveryRule,
  type RecoveryRule,
} from '@marnu/model-bridges/compatibility/index'
import type { BridgeLogger } from '@marnu/model-bridges/types'
import { errorBody } from './protocols'
import { only, type UpstreamAnswer } from './upstream'

// A session that has changed its provider carries things in its history that the new one refuses. What no rule knows
// goes on as it is.

const RULES: Readonly<Partial<Record<WireProtocol, readonly RecoveryRule[]>>> = {
  'anthropic-messages': [
    createAnthropicEffortCompatibilityRule(),
    ...createMessagesHistoryRules(),
    createImageInputRecoveryRule(),
  ],
  'openai-chat': [createImageInputRecoveryRule(), ...createRefusedFieldRules()],
  'openai-responses': [
    createEncryptedContentRecoveryRule(),
    createXaiModelInputRecoveryRule(() => true),
    createImageInputRecoveryRule(),
    createVllmResponsesCompatibilityRule(),
  ],
}

/** Said of a request that the upstream doesn't understand. */
const REFUSED = [400, 422]

/**
 * Counts pairs of rule and session, not sessions. An entry that is dropped costs one more refused
 * send, after which the rule is remembered again.
 */
const MAX_REMEMBERED = 1000

interface RecoveredRequest {
  readonly protocol: WireProtocol
  readonly reqId: string
  readonly sessionId: string
  readonly model: string
}

export type SendWithRecovery = (
  send: (body: Uint8Array) => Promise<UpstreamAnswer>,
  body: Uint8Array,
  request: RecoveredRequest,
) => Promise<UpstreamAnswer>

/** Sends a request, and again without what the upstream refused in it. The session's next one goes without it at once. */
export function createRecovery(log: Pick<BridgeLogger, 'info'>): SendWithRecovery {
  /** Which model refused what, by session. */
  const refused = new BoundedMap<string, string>(MAX_REMEMBERED)

  return async (send, raw, { protocol, reqId, sessionId, model }) => {
    const keyOf = ({ id }: RecoveryRule) => `${id} ${sessionId}`
    const rules = RULES[protocol] ?? []
    // The model is the value and not part of the key: a session that moves to another model tries
    // the full body again, and a new refusal overwrites the entry.
    const isKnown = (rule: RecoveryRule) => refused.get(keyOf(rule)) === model
    // `filter` makes a new array, which matters because the `splice` below would otherwise shorten
    // the shared `RULES`.
    const left = rules.filter((rule) => !isKnown(rule))
    let body = rules.filter(isKnown).reduce((stripped, rule) => rule.strip(stripped) ?? stripped, raw)
    for (;;) {
      const answer = await send(body)
      // Returned with its stream unread, so a good answer still flows to the caller as it arrives.
      if (!REFUSED.includes(answer.status) || !left.length) return answer
      const read: Buffer[] = []
      for await (const chunk of answer.body) read.push(chunk)
      const refusal = Buffer.concat(read)
      const text = refusal.toString('utf8')
      const rule = left.find(({ matches }) => matches(text))
      const code = rule?.unrecoverableCode?.(body)
      if (code) {
        const message = 'the new provider cannot read the summary that this conversation was shortened to'
        const error = errorBody(protocol, { status: 400, type: 'invalid_request_error', code, message })
        return { ...answer, body: only(JSON.stringify(error)), headers: { 'content-type': 'application/json' } }
      }
      const stripped = rule?.strip(body)
      // Reading the refusal has used up the stream, so the collected bytes become the body again.
      if (!rule || !stripped) return { ...answer, body: only(refusal) }
      log.info('upstream refused a part of the request, sending it without', { reqId, rule: rule.id })
      // A rule gets one turn in a request, which is what ends the loop: three rules left allow
      // four sends at most.
      left.splice(left.indexOf(rule), 1)
      refused.set(keyOf(rule), model)
      body = stripped
    }
  }
}
