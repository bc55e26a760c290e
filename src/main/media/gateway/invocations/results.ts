import { isRecord, type JsonRecord, parseJson, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { repeatAfterLoss } from '../../../localDb'
import type { MediaFiles } from '../../mediaStore'
import { downloadMedium } from '../download'
import { MediaInvocationError } from '../failures'
import type { GuideMediaKind, MediaEntry, ObjectPath } from '../guides/types'
import { mediaErrorStackForLog, urlForLog } from '../logText'
import { normalizeBase64Payload, parseDataUrl } from '../mediaText'
import { keepMedium } from '../storedMedia'
import type { AuthScopes, InvocationPlace } from './authScope'
import { getMediaInvocation, type MediaInvocationRecord, transitionMediaInvocation } from './invocationStore'

export interface FailedCall {
  readonly ok: false
  readonly errorCode: string
  readonly message: string
  /** Nothing is known of the outcome yet: asking again may tell it. */
  readonly retryable: boolean
  readonly invocation_id?: string
}

export interface CompletedCall extends JsonRecord {
  readonly ok: true
  readonly status: 'complete'
  readonly invocation_id: string
}

export const failedCall = (error: MediaInvocationError, id?: string): FailedCall => ({
  ok: false,
  errorCode: error.code,
  message: error.message,
  retryable: false,
  ...(id !== undefined && { invocation_id: id }),
})

export interface MadeMedium {
  readonly kind: GuideMediaKind
  /** In the media store. */
  readonly url: string
  readonly mimeType: string
}

export interface ResultOptions {
  readonly files: Pick<MediaFiles, 'keep'>
  readonly fetch: typeof globalThis.fetch
  readonly scopes: AuthScopes
  readonly log: Logger
}

/** Where the media of one answer come from. */
export interface AnswerSource {
  readonly baseUrl: string
  readonly signal: AbortSignal
}

/** Saves what a call has made, and completes it. */
export function createResults({ files, fetch, scopes, log }: ResultOptions) {
  async function fetchMedium(address: string, source: AnswerSource): Promise<Buffer> {
    try {
      return await downloadMedium(address, { ...source, fetch })
    } catch (error) {
      const about = { address: urlForLog(address, { dropFragment: true }), error: errorText(error) }
      log.warn('a medium that was made cannot be fetched', about)
      throw error
    }
  }

  async function bytesOf(value: unknown, { encoding }: MediaEntry, source: AnswerSource) {
    if (typeof value !== 'string' || !value) return undefined
    const data = encoding === 'base64' ? { mimeType: '', base64: true, payload: value } : parseDataUrl(value)
    if (!data) {
      if (encoding === 'url') return { bytes: await fetchMedium(value, source), mimeType: '' }
      throw new MediaInvocationError('MEDIA_RESULT_INVALID', '上游返回的媒体数据不合法')
    }
    const text = data.base64 ? normalizeBase64Payload(data.payload) : null
    if (!text) throw new MediaInvocationError('MEDIA_RESULT_INVALID', '上游返回的媒体数据不合法')
    return { bytes: Buffer.from(text, 'base64'), mimeType: data.mimeType }
  }

  async function materializeResults(
    body: unknown,
    entries: readonly MediaEntry[],
    place: InvocationPlace,
    source: AnswerSource,
  ): Promise<JsonRecord> {
    const media: MadeMedium[] = []
    for (const entry of entries) {
      for (const value of valuesAt(body, entry.path).slice(0, MAX_MEDIA)) {
        const found = await scopes.inScope(place, bytesOf(value, entry, source))
        if (found) media.push(await keepMedium(files, found, entry.kind))
      }
    }
    if (media.length) return { media }
    throw new MediaInvocationError('MEDIA_RESULT_INVALID', '上游响应中没有媒体结果')
  }

  async function materialize(
    invocation: MediaInvocationRecord,
    body: unknown,
    place: InvocationPlace,
    source: AnswerSource,
  ): Promise<CompletedCall | FailedCall> {
    const { id, guide } = invocation
    const { response } = guide
    const entries = response.mode === 'sync' ? response.media : response.poll.media
    let result: JsonRecord
    try {
      result = await materializeResults(body, entries, place, source)
    } catch (error) {
      scopes.assertAuthScope(place.scope, invocation.owner)
      if (error instanceof MediaInvocationError) return failedCall(error, id)
      log.warn(`${response.mode} media materialization failed`, {
        error: errorText(error),
        stack: mediaErrorStackForLog(error),
      })
      return failedCall(new MediaInvocationError('MEDIA_MATERIALIZATION_FAILED', '媒体结果暂时无法保存'), id)
    }
    scopes.assertAuthScope(place.scope, invocation.owner)
    return persistCompletedInvocation(invocation, result, place)
  }

  async function persistCompletedInvocation(
    invocation: MediaInvocationRecord,
    result: JsonRecord,
    place: InvocationPlace,
  ): Promise<CompletedCall | FailedCall> {
    const { db, scope } = place
    const responseJson = JSON.stringify(result)
    const isMoved = await repeatAfterLoss(() =>
      transitionMediaInvocation(db, invocation, { from: 'pending', to: 'complete', responseJson }),
    )
    scopes.assertAuthScope(scope, invocation.owner)
    if (isMoved) return completedInvocationResult({ ...invocation, responseJson })
    const stored = await getMediaInvocation(db, invocation)
    scopes.assertAuthScope(scope, invocation.owner)
    if (stored?.state === 'complete' && stored.responseJson) return completedInvocationResult(stored)
    const message = '媒体结果已生成，但本地未能保存最终结果'
    return failedCall(new MediaInvocationError('INTERNAL', message), invocation.id)
  }

  return { materialize }
}

const HINT = '请在最终回复中使用返回的 marnu-media:// 地址只嵌入展示一次；若未嵌入，客户端会用工具结果兜底展示。'

export function completedInvocationResult({
  id,
  capability,
  responseJson,
}: Pick<MediaInvocationRecord, 'id' | 'capability' | 'responseJson'>): CompletedCall {
  const stored = parseJsonRecord(responseJson)
  if (!stored) throw new MediaInvocationError('MEDIA_RESULT_INVALID', '已完成调用保存的媒体结果不合法')
  const hint = capability.startsWith('image.') && { hint: HINT }
  return { ...stored, ...hint, ok: true, status: 'complete', invocation_id: id }
}

/** The answer of a service that is stored until its media are saved. */
export const persistedResponse = ({ responseJson }: MediaInvocationRecord): unknown =>
  responseJson === undefined ? undefined : parseJson(responseJson)

const MAX_MEDIA = 16

/** What stands at a path; several where it leads through every entry of a list. */
export function valuesAt(value: unknown, [key, ...rest]: ObjectPath): readonly unknown[] {
  if (key === undefined) return value === undefined || value === null ? [] : [value]
  if (Array.isArray(value)) {
    if (key === '*') return value.flatMap((entry) => valuesAt(entry, rest))
    return /^\d{1,6}$/.test(key) ? valuesAt(value[Number(key)], rest) : []
  }
  return isRecord(value) && Object.hasOwn(value, key) ? valuesAt(value[key], rest) : []
}
