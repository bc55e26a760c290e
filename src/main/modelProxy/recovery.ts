/*
 * Gives a request that was refused with 400 one second chance. The refusal is read whole and
 * matched against the protocol's rules; the rule that fits either names a code for which no retry
 * helps, or strips the body for the second send. That second answer is returned whatever it says,
 * and nothing is remembered between calls.
 */
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import {
  createAnthropicEffortCompatibilityRule,
  createEncryptedContentRecoveryRule,
  createVllmResponsesCompatibilityRule,
  createXaiModelInputRecoveryRule,
  type RecoveryRule,
} from '@marnu/model-bridges/compatibility/index'
import type { BridgeLogger } from '@marnu/model-bridges/types'
import { errorBody } from './protocols'
import type { UpstreamAnswer } from './upstream'

// A session that has changed its provider carries things in its history that the new one refuses. What no rule knows
// goes on as it is.

const RULES: Readonly<Partial<Record<WireProtocol, readonly RecoveryRule[]>>> = {
  'anthropic-messages': [createAnthropicEffortCompatibilityRule()],
  'openai-responses': [
    createEncryptedContentRecoveryRule({ enabled: () => true }),
    createXaiModelInputRecoveryRule({ supportsReasoning: () => true }),
    createVllmResponsesCompatibilityRule(),
  ],
}

/** Sends a request, and once more without what the upstream refused in it. */
export async function sendWithRecovery(
  send: (body: Uint8Array) => Promise<UpstreamAnswer>,
  body: Uint8Array,
  { protocol, reqId, log }: { readonly protocol: WireProtocol; readonly reqId: string; readonly log: BridgeLogger },
): Promise<UpstreamAnswer> {
  const rules = RULES[protocol]
  const answer = await send(body)
  // Leaves before the body is touched, so the caller can still stream it.
  if (answer.status !== 400 || !rules) return answer

  const read: Buffer[] = []
  for await (const chunk of answer.body) read.push(chunk)
  const refusal = Buffer.concat(read)
  // The first enabled rule that matches decides alone; when it has nothing to strip, no later rule
  // is tried.
  const rule = rules.find(({ enabled, matches }) => enabled() && matches(refusal.toString('utf8')))
  const code = rule?.unrecoverableCode?.(body)
  if (code) {
    const message = 'the new provider cannot read the summary that this conversation was shortened to'
    const facts = { status: 400, type: 'invalid_request_error', code, message }
    return { ...answer, body: only(Buffer.from(JSON.stringify(errorBody(protocol, facts)))), headers: JSON_HEADERS }
  }
  const stripped = rule?.strip(body)
  // The stream can't be read twice, so the refusal goes on from the collected bytes.
  if (!rule || !stripped) return { ...answer, body: only(refusal) }
  log.info('upstream refused a part of the request, sending it without', { reqId, rule: rule.id })
  return send(stripped)
}

/**
 * Replaces the upstream's headers as a whole, because they describe the body that was thrown away.
 */
const JSON_HEADERS = { 'content-type': 'application/json' }

/**
 * Gives bytes in hand the shape of a streamed answer body. It can be read through once, like the
 * stream it replaces.
 */
async function* only(bytes: Buffer): AsyncGenerator<Buffer> {
  yield bytes
}
