import { withImagesInWords } from '../images/inWords'
import { isUnsupportedResponsesImageErrorPayload } from '../responsesRepairs/imageErrors'
import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'
import { hasEncryptedCompaction, stripEncryptedContentFromBody } from './encryptedContent'
import { editRawBody } from './rawBody'
import { normalizeVllmResponsesRequest } from './vllm'
import { sanitizeXaiModelInputBody } from './xai/modelInput'

/** What the proxy may try after an upstream refused a request. */
export interface RecoveryRule {
  readonly id: string
  readonly matches: (errorText: string) => boolean
  /** A new raw body, or nothing when there is nothing to change. */
  readonly strip: (raw: Uint8Array) => Uint8Array | undefined
  /** A definite answer for a request that no change can save. */
  readonly unrecoverableCode?: (raw: Uint8Array) => string | undefined
}

const INVALID_ENCRYPTED_CONTENT_RE =
  /invalid_encrypted_content|encrypted content.{0,80}(could not|cannot|can't|failed|not be (verified|decrypted))/is
const XAI_MODEL_INPUT_RE = /untagged enum ModelInput|unknown variant.{0,80}ModelInput/is
const UNSUPPORTED_REASONING_EFFORT_RE =
  /(output_config|\beffort\b).{0,80}(not supported|unsupported|not permitted|extra inputs)|not support.{0,40}\beffort\b/is
const REASONING_EFFORT_ERROR_RE = /reasoning.{0,20}effort/is
const UNEXPECTED_MESSAGE_ROLE_RE = /(unexpected|unknown|invalid|unsupported) (message )?role/i

export const createVllmResponsesCompatibilityRule = (): RecoveryRule => ({
  id: 'vllm_responses_compat',
  matches: (text) => REASONING_EFFORT_ERROR_RE.test(text) || UNEXPECTED_MESSAGE_ROLE_RE.test(text),
  strip: (raw) => editRawBody(raw, normalizeVllmResponsesRequest),
})

export const createEncryptedContentRecoveryRule = (): RecoveryRule => ({
  id: 'encrypted_content',
  matches: (text) => INVALID_ENCRYPTED_CONTENT_RE.test(text),
  strip: stripEncryptedContentFromBody,
  unrecoverableCode(raw) {
    const body = parseJson(Buffer.from(raw).toString('utf8'))
    const isLost = isObject(body) && hasEncryptedCompaction(body) && !stripEncryptedContentFromBody(raw)
    return isLost ? 'MARNU_ENCRYPTED_COMPACTION_INCOMPATIBLE' : undefined
  },
})

export const createXaiModelInputRecoveryRule = (supportsReasoning: (model: string) => boolean): RecoveryRule => ({
  id: 'xai_model_input',
  matches: (text) => XAI_MODEL_INPUT_RE.test(text),
  strip: (raw) => sanitizeXaiModelInputFromBody(raw, supportsReasoning),
})

const sanitizeXaiModelInputFromBody = (raw: Uint8Array, supportsReasoning: (model: string) => boolean) =>
  editRawBody(raw, (body) => sanitizeXaiModelInputBody(body, supportsReasoning))

const IMAGES_REFUSED = /\bimages?( input)?s? .{0,40}not supported|not support .{0,40}\bimages?\b/i

/** Whether a model can see is not always known before it is asked. */
export const createImageInputRecoveryRule = (): RecoveryRule => ({
  id: 'image_input',
  matches: (text) => IMAGES_REFUSED.test(text) || isUnsupportedResponsesImageErrorPayload(text),
  strip: (raw) => editRawBody(raw, (body) => withImagesInWords(body)),
})

export const createAnthropicEffortCompatibilityRule = (): RecoveryRule => ({
  id: 'anthropic_effort_compat',
  matches: (text) => UNSUPPORTED_REASONING_EFFORT_RE.test(text),
  strip: (raw) => editRawBody(raw, omitAnthropicEffort),
})

function omitAnthropicEffort(body: JsonObject): JsonObject | undefined {
  const { output_config: config, ...others } = body
  if (!isObject(config) || config.effort === undefined) return undefined
  const { effort, ...rest } = config
  return Object.keys(rest).length ? { ...others, output_config: rest } : others
}

/** Fields that a model can do without. The names of messages' own fields are longer, so they don't match. */
const OPTIONAL_CHAT_FIELDS = [
  'stream_options',
  'reasoning_effort',
  'parallel_tool_calls',
  'tool_choice',
  'max_tokens',
  'temperature',
  'top_p',
]

/** Services that only nearly speak Chat Completions name the field that they don't take. */
export const createRefusedFieldRules = (): RecoveryRule[] =>
  OPTIONAL_CHAT_FIELDS.map((field) => ({
    id: `refused_${field}`,
    matches: (text) => new RegExp(`(?<![\\w.])${field}\\b`).test(text),
    strip: (raw) => editRawBody(raw, ({ [field]: value, ...body }) => (value === undefined ? undefined : body)),
  }))
