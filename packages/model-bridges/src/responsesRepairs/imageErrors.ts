import { isObject, parseJson } from '../shared/json'

/** What the Codex CLI puts before the body of a refused request. */
const CODEX_UNEXPECTED_BAD_REQUEST_PREFIX = 'unexpected status 400 Bad Request: '

/** And what it appends. */
const CODEX_METADATA = /, (url|cf-ray|request id|auth error|auth error code): [^,]*(?=,|$)/g

const IMAGE_FEATURE = /\b(input_image|image_url|image inputs?|vision)\b/i

/** Whether the upstream refused a request because it takes no images. */
export function isUnsupportedResponsesImageErrorPayload(text: string): boolean {
  const body = text.trim()
  if (!body.startsWith(CODEX_UNEXPECTED_BAD_REQUEST_PREFIX)) {
    return isUnsupportedResponsesImageErrorObject(parseJson(body))
  }
  const reported = body.slice(CODEX_UNEXPECTED_BAD_REQUEST_PREFIX.length).trim()
  const bare = reported.replace(CODEX_METADATA, '').trim()
  const value = parseJson(reported) ?? parseJson(bare)
  return value === undefined ? IMAGE_FEATURE.test(bare) : isUnsupportedResponsesImageErrorObject(value)
}

function isUnsupportedResponsesImageErrorObject(value: unknown): boolean {
  const error = isObject(value) ? value.error : undefined
  return (
    isObject(error) &&
    error.code === 'unsupported_feature' &&
    typeof error.message === 'string' &&
    IMAGE_FEATURE.test(error.message)
  )
}
