import { isRecord, recordOf } from '@marnu/maker-shared/records'
import { errorCode } from '../../../foundation/errorCode'
import { MediaGuideCompatibilityError, MediaModelCatalogError } from '../failures'
import { MAX_GUIDES, MEDIA_GUIDE_PREFLIGHT_TIMEOUT_MS, MEDIA_MODEL_REQUEST_TIMEOUT_MS } from '../limits'
import type { AskModelAccess } from '../types'
import { parseResolvedMediaInvocationGuide } from './parseGuide'
import { MODEL_ACCESS_INVOCATION_GUIDE_SCHEMA_VERSION, type ResolvedMediaInvocationGuide } from './types'

const MODEL_ACCESS_INVOCATION_GUIDE_PATH = '/api/model-access/invocation-guide'
const MODEL_ACCESS_INVOCATION_GUIDES_PATH = '/api/model-access/invocation-guides'

export interface GuideBatch {
  /** As they came: each is looked at when it is used. */
  readonly byModel: ReadonlyMap<string, unknown>
  readonly duplicateModelIds: ReadonlySet<string>
}

/** How the model is called right now. */
export async function fetchMediaInvocationGuide(
  ask: AskModelAccess,
  modelId: string,
  timeoutMs = MEDIA_MODEL_REQUEST_TIMEOUT_MS,
): Promise<ResolvedMediaInvocationGuide> {
  const query = new URLSearchParams({ modelId })
  const options = { timeoutMs, logLabel: MODEL_ACCESS_INVOCATION_GUIDE_PATH }
  return parseResolvedGuidePayload(await ask(`${MODEL_ACCESS_INVOCATION_GUIDE_PATH}?${query}`, options), modelId)
}

const UPGRADE = '当前 Marnu 版本不支持该模型的调用协议，请升级客户端或更换模型。'
const INVALID = '该模型的调用说明当前不可用，请更换模型或稍后重试。'

export function parseResolvedGuidePayload(payload: unknown, modelId: string): ResolvedMediaInvocationGuide {
  const { schemaVersion } = recordOf(recordOf(payload).guide)
  if (typeof schemaVersion === 'number' && schemaVersion !== MODEL_ACCESS_INVOCATION_GUIDE_SCHEMA_VERSION) {
    const detail = `unsupported Guide schemaVersion: ${schemaVersion}`
    throw new MediaGuideCompatibilityError('CLIENT_UPGRADE_REQUIRED', UPGRADE, detail)
  }
  const resolved = parseResolvedMediaInvocationGuide(payload)
  if (!resolved.ok) throw new MediaGuideCompatibilityError('GUIDE_INVALID', INVALID, resolved.error)
  if (resolved.value.modelId === modelId) return resolved.value
  const detail = 'resolved Guide modelId does not match request'
  throw new MediaGuideCompatibilityError('GUIDE_INVALID', INVALID, detail)
}

export async function fetchMediaInvocationGuideBatch(ask: AskModelAccess): Promise<GuideBatch> {
  const logLabel = MODEL_ACCESS_INVOCATION_GUIDES_PATH
  const answer = await ask(logLabel, { timeoutMs: MEDIA_GUIDE_PREFLIGHT_TIMEOUT_MS, logLabel })
  const { guides } = recordOf(answer)
  if (!Array.isArray(guides) || guides.length > MAX_GUIDES) {
    const message = '媒体调用说明目录当前不可用，请稍后重试或使用其他工具。'
    throw new MediaModelCatalogError(message, 'batch Guide response must contain a bounded guides array')
  }
  const byModel = new Map<string, unknown>()
  const duplicateModelIds = new Set<string>()
  for (const entry of guides) {
    const modelId = isRecord(entry) ? entry.modelId : undefined
    if (typeof modelId !== 'string' || !modelId || modelId.length > 256 || duplicateModelIds.has(modelId)) continue
    if (byModel.delete(modelId)) duplicateModelIds.add(modelId)
    else byModel.set(modelId, entry)
  }
  return { byModel, duplicateModelIds }
}

export interface GuideUnavailability {
  readonly modelId: string
  readonly errorCode: string
  readonly message: string
  readonly retryable: boolean
}

export function unavailableFromGuideError(modelId: string, error: unknown): GuideUnavailability {
  if (error instanceof MediaGuideCompatibilityError) {
    return { modelId, errorCode: error.code, message: error.message, retryable: false }
  }
  if (errorCode(error) === 'MEDIA_INVOCATION_GUIDE_NOT_FOUND') {
    return { modelId, errorCode: 'GUIDE_NOT_AVAILABLE', message: '该模型当前没有可用的调用说明。', retryable: false }
  }
  const message = '媒体调用说明暂时无法读取，请稍后重试或选择其他工具。'
  return { modelId, errorCode: 'GUIDE_SERVICE_UNAVAILABLE', message, retryable: true }
}
