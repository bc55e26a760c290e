import { parseJsonRecord, recordOf } from '@marnu/maker-shared/records'

export interface SearchFailure {
  readonly ok: false
  readonly errorCode: string
  readonly message: string
}

const failure = (errorCode: string, message: string): SearchFailure => ({ ok: false, errorCode, message })

export const invalidSearchResponse = () => failure('INVALID_RESPONSE', 'Marnu AI 搜索服务返回了无法识别的结果')
export const notConnected = () => failure('CONNECTION_UNAVAILABLE', 'Marnu AI 连接尚未就绪，请先完成登录')
const rateLimited = () => failure('RATE_LIMITED', 'Marnu AI 搜索请求过于频繁，请稍后再试')
const unacceptable = () => failure('INVALID_PARAMS', 'Marnu AI 搜索请求参数未被服务接受')
export const unavailable = () => failure('UPSTREAM_UNAVAILABLE', 'Marnu AI 搜索服务暂时不可用，请稍后再试')

/** What the search itself has said, which comes with a success of the model. */
export function searchToolFailure(code: unknown): SearchFailure {
  switch (code) {
    case 'too_many_requests':
      return rateLimited()
    case 'max_uses_exceeded':
      return failure('RATE_LIMITED', 'Marnu AI 搜索已达到本次调用上限，请稍后再试')
    case 'invalid_tool_input':
    case 'query_too_long':
    case 'request_too_large':
      return unacceptable()
    case 'unavailable':
      return unavailable()
    default:
      return invalidSearchResponse()
  }
}

/** What a refusal of the whole request means. */
export function refusalOf(status: number): SearchFailure {
  if (status === 401) return notConnected()
  if (status === 402) return failure('PAYMENT_REQUIRED', 'Marnu AI 余额不足，请充值后再试')
  if (status === 429) return rateLimited()
  return status >= 500 || status === 408 ? unavailable() : unacceptable()
}

export interface ResponseBodyDigest {
  readonly json: boolean
  /** Of the body, in characters. */
  readonly length: number
  readonly error?: string
  readonly code?: string
  readonly type?: string
  readonly spend?: number
  readonly budget?: number
}

/** All that the log gets of an error's body: it can repeat what was searched for. */
export function responseBodyDigest(text: string): ResponseBodyDigest {
  const body = parseJsonRecord(text)
  const length = text.length
  if (!body) return { json: false, length }
  const error = recordOf(body.error)
  const found = {
    error: tokenOf(body.error) ?? tokenOf(error.code) ?? tokenOf(error.type),
    code: tokenOf(body.code) ?? tokenOf(error.code),
    type: tokenOf(body.type) ?? tokenOf(error.type),
    spend: numberOf(body.spend) ?? numberOf(error.spend),
    budget: numberOf(body.budget) ?? numberOf(error.budget),
  }
  return { json: true, length, ...Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined)) }
}

/** A word of the service's own, and never a sentence. */
const tokenOf = (value: unknown) => (typeof value === 'string' && /^[\w.-]{1,64}$/.test(value) ? value : undefined)
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)
