/*
 * Turns the reasons for a refusal into route decisions that name no upstream and only carry a
 * local handler. Status, body and headers are fixed when the decision is made, but nothing is
 * written until that handler is run with a response. One builder serves all the exports and
 * chooses between two shapes of error body, so that an agent gets the one its own API uses.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { sendJson } from '@marnu/model-bridges/shared/answers'
import type { RouteDecision } from '@marnu/model-bridges/types'

// Answers that the proxy gives itself because a request has no way to a model.

interface LocalError {
  readonly form?: 'openai' | undefined
  readonly status: number
  readonly type: string
  readonly code?: string
  readonly message: string
  /**
   * Goes out as it is in the retry-after header, where a bare number means seconds. Left out, the
   * answer has no such header.
   */
  readonly retryAfter?: string
}

/**
 * A refusal with only a type, such as provider_route_disabled, repeats it as its code. Without a
 * form the body is { type: 'error', error }, with 'openai' it is { error } alone.
 */
function refuse({ form, status, type, code = type, message, retryAfter }: LocalError): RouteDecision {
  const error = { type, code, message }
  const headers: Record<string, string> = retryAfter ? { 'retry-after': retryAfter } : {}
  return {
    localHandler: async ({ res }) => sendJson(res, status, form ? { error } : { type: 'error', error }, headers),
  }
}

const subject = (providerId: string | undefined, otherwise: string) =>
  providerId ? `Provider '${providerId}'` : otherwise

/**
 * Has no retry-after, unlike the updating case: waiting changes nothing until somebody edits the
 * settings.
 */
export const disabledProviderRouteDecision = (providerId?: string) =>
  refuse({
    status: 503,
    type: 'provider_route_disabled',
    message: `${subject(providerId, 'The selected provider')} is disabled; update its endpoint or authentication settings before retrying.`,
  })

export const updatingProviderRouteDecision = (providerId: string) =>
  refuse({
    status: 503,
    type: 'provider_route_updating',
    message: `Provider '${providerId}' is updating; retry after the configuration change completes.`,
    retryAfter: '1',
  })

export const refuseClaudeSubscriptionViaProxy = () =>
  refuse({
    status: 403,
    type: 'permission_error',
    code: 'anthropic_subscription_cli_only',
    message: 'The Claude subscription is only used by Claude Code with its own login.',
  })

export const refuseAmbiguousImplicitProviderRoute = (modelId: string) =>
  refuse({
    status: 503,
    type: 'provider_route_ambiguous',
    message: `model '${modelId}' matches multiple connected Providers; retry after the session Provider is bound`,
    retryAfter: '1',
  })

export const unavailablePiProviderRoute = (detail: string) =>
  refuse({
    status: 503,
    type: 'routing_error',
    code: 'pi_provider_unavailable',
    message: `PI provider route is unavailable: ${detail}`,
  })

/**
 * Codex reads errors in the OpenAI shape, hence the form that refuseClaudeSubscriptionViaProxy
 * does without.
 */
export const claudeSubscriptionCodexRefusalDecision = () =>
  refuse({
    form: 'openai',
    status: 403,
    type: 'permission_error',
    code: 'anthropic_subscription_claude_code_only',
    message: 'Claude subscriptions are only available in Claude Code. Choose another model for Codex.',
  })

/** Only the user can help. Agents try again after a 5xx, and take a 404 for a missing model. */
export const refuseForGood = (agent: AgentKind, message: string) =>
  refuse({
    form: agent === 'claude-code' ? undefined : 'openai',
    status: 400,
    type: 'invalid_request_error',
    code: 'provider_unavailable',
    message,
  })

/** No provider of the catalog can serve the request. Trying again would not help. */
export const unroutableModelDecision = (form: 'openai' | undefined, message: string) =>
  refuse({ form, status: 404, type: 'not_found_error', code: 'model_route_unavailable', message })
