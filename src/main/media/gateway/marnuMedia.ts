import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { createId } from '@paralleldrive/cuid2'
import { errorText } from '../../foundation/errorCode'
import { MediaInvocationError } from './failures'
import { fetchMediaInvocationGuide, unavailableFromGuideError } from './guides/guideService'
import { MODEL_ACCESS_MEDIA_CAPABILITIES, type PreparedMediaInvocationGuide } from './guides/types'
import type { AuthScopes } from './invocations/authScope'
import { createMediaInvocation } from './invocations/invocationStore'
import { type FailedCall, failedCall } from './invocations/results'
import type { CallOutcome, createInvocationRuns } from './invocations/runInvocations'
import type { AvailableModels } from './models/availableModels'
import type { AskModelAccess } from './types'

export type MarnuMediaRequest =
  | { readonly action: 'list_models'; readonly capability?: MediaCapability }
  | {
      readonly action: 'prepare'
      readonly capability: MediaCapability
      readonly modelId: string
      readonly providerId: string
    }
  | { readonly action: 'execute'; readonly invocationId: string; readonly body: unknown }
  | { readonly action: 'status'; readonly invocationId: string }

export interface PreparedCall {
  readonly ok: true
  readonly invocation_id: string
  /** JSON Schema with `properties` and `required`. */
  readonly input_schema: PreparedMediaInvocationGuide['inputSchema']
}

export interface ListedCall extends AvailableModels {
  readonly ok: true
}

export interface MarnuMediaOptions {
  readonly ask: AskModelAccess
  readonly scopes: AuthScopes
  readonly runs: ReturnType<typeof createInvocationRuns>
  readonly listAvailableMediaModels: (capability?: MediaCapability) => Promise<AvailableModels>
}

export interface CallMarnuMedia {
  (request: Extract<MarnuMediaRequest, { action: 'list_models' }>): Promise<ListedCall | FailedCall>
  (request: Extract<MarnuMediaRequest, { action: 'prepare' }>): Promise<PreparedCall | FailedCall>
  (request: Extract<MarnuMediaRequest, { action: 'execute' | 'status' }>): Promise<CallOutcome>
}

/** Calls a model in steps: what it takes is known once it is prepared, and what was sent is never sent again. */
export function createMarnuMedia({ ask, scopes, runs, listAvailableMediaModels }: MarnuMediaOptions): CallMarnuMedia {
  async function prepare(
    capability: MediaCapability,
    modelId: string,
    providerId: string,
  ): Promise<PreparedCall | FailedCall> {
    if (!MODEL_ACCESS_MEDIA_CAPABILITIES.includes(capability)) {
      throw new MediaInvocationError('REQUEST_INVALID', '未知的 Marnu 媒体能力')
    }
    if (providerId !== GATEWAY_PROVIDER_ID) {
      const message = `当前 Marnu 版本没有注册媒体连接 ${JSON.stringify(providerId)}`
      throw new MediaInvocationError('CONNECTION_NOT_SUPPORTED', message)
    }
    const place = scopes.open()
    const resolved = await fetchMediaInvocationGuide(ask, modelId).catch((error) =>
      unavailableFromGuideError(modelId, error),
    )
    scopes.assertAuthScope(place.scope)
    if ('errorCode' in resolved) {
      const { errorCode, message, retryable } = resolved
      return { ok: false, errorCode, message, retryable }
    }
    const { guideId, revision, connection, operations } = resolved.guide
    const operation = operations.find((one) => one.capability === capability)
    if (!operation) throw new MediaInvocationError('GUIDE_NOT_AVAILABLE', '该模型当前没有可用的调用说明。')
    const { request, response, inputSchema } = operation
    const guide = { modelId, capability, guideId, revision, connection, request, response, inputSchema }
    const id = createId()
    const { owner } = place.scope
    await scopes.inScope(place, createMediaInvocation(place.db, { id, owner, guide, createdAt: Date.now() }))
    return { ok: true, invocation_id: id, input_schema: inputSchema }
  }

  function act(request: MarnuMediaRequest): Promise<ListedCall | PreparedCall | CallOutcome> {
    switch (request.action) {
      case 'list_models':
        return listAvailableMediaModels(request.capability).then((listed) => ({ ok: true, ...listed }))
      case 'prepare':
        return prepare(request.capability, request.modelId, request.providerId)
      case 'execute':
        return runs.execute(request.invocationId, request.body)
      case 'status':
        return runs.status(request.invocationId)
    }
  }

  return (async (request: MarnuMediaRequest) => {
    const id = 'invocationId' in request ? request.invocationId : undefined
    try {
      return await act(request)
    } catch (error) {
      if (error instanceof MediaInvocationError) return failedCall(error, id)
      // Nothing is known of the invocation: whoever asks again hears more.
      const failed = failedCall(new MediaInvocationError('SERVICE_UNAVAILABLE', errorText(error)), id)
      return { ...failed, retryable: true }
    }
  }) as CallMarnuMedia
}
