import { parseUrl } from '@marnu/model-providers/addresses'
import {
  parsed,
  readFields,
  readFixedHeaders,
  readList,
  readMaxBytes,
  readMediaList,
  readMultipart,
  readObjectPath,
  readRecord,
  readRelativePath,
  readText,
  refuse,
} from './guideFields'
import {
  type GuideOperation,
  type GuidePoll,
  type GuideRequest,
  type GuideResponse,
  type MediaInvocationGuide,
  MODEL_ACCESS_INVOCATION_GUIDE_SCHEMA_VERSION,
  MODEL_ACCESS_MEDIA_CAPABILITIES,
  type Parsed,
  type PreparedMediaInvocationGuide,
  type ResolvedMediaInvocationGuide,
} from './types'

/** How a model is called, as the cloud publishes it. Nothing else tells where a request goes. */
export const parseMediaInvocationGuide = (value: unknown): Parsed<MediaInvocationGuide> =>
  parsed(() => readGuide(value))

export const parseResolvedMediaInvocationGuide = (value: unknown): Parsed<ResolvedMediaInvocationGuide> =>
  parsed(() => {
    const { modelId, guide } = readRecord(value, 'response')
    return { modelId: readModelId(modelId, 'response'), guide: readGuide(guide) }
  })

/** Of an invocation that an earlier run of the app, or an earlier version, has stored. */
export const parsePreparedMediaInvocationGuide = (value: unknown): Parsed<PreparedMediaInvocationGuide> =>
  parsed(() => {
    const fields = readRecord(value, 'guide')
    return {
      ...readIdentity(fields),
      modelId: readModelId(fields.modelId, 'guide'),
      capability: readCapability(fields.capability, 'guide'),
      request: readRequest(fields.request, 'guide.request'),
      response: readResponse(fields.response, 'guide.response'),
      inputSchema: readRecord(fields.inputSchema, 'guide.inputSchema'),
    }
  })

const readModelId = (value: unknown, label: string) =>
  readText(value, 256, `${label}.modelId must be a bounded string`, /./s)

function readGuide(value: unknown): MediaInvocationGuide {
  const fields = readFields(value, 'guide', ['schemaVersion', 'guideId', 'revision', 'connection', 'operations'])
  const schemaVersion = MODEL_ACCESS_INVOCATION_GUIDE_SCHEMA_VERSION
  if (fields.schemaVersion !== schemaVersion) refuse(`guide.schemaVersion must be ${schemaVersion}`)
  const identity = readIdentity(fields)
  const capabilities = new Set<string>()
  const tooMany = 'guide.operations must be a non-empty array with at most 16 entries'
  const operations = readList(fields.operations, 16, tooMany, (one, index) => {
    const operation = readOperation(one, `guide.operations[${index}]`)
    if (capabilities.has(operation.capability)) refuse('guide.operations must not contain duplicate capabilities')
    capabilities.add(operation.capability)
    return operation
  })
  return { schemaVersion, ...identity, operations }
}

function readIdentity(fields: Readonly<Record<string, unknown>>) {
  const guideId = readText(fields.guideId, 128, 'guide.guideId must be a bounded identifier', /^[\w.-]+$/)
  const revision = readText(fields.revision, 128, 'guide.revision must be a bounded string')
  const connection = readFields(fields.connection, 'guide.connection', ['providerId'])
  const message = 'guide.connection.providerId must be a bounded string'
  return { guideId, revision, connection: { providerId: readText(connection.providerId, 128, message, /^[\w-]+$/) } }
}

const OPERATION = [
  'capability',
  'instructions',
  'request',
  'response',
  'exampleBody',
  'inputSchema',
  'officialDocs',
] as const satisfies readonly (keyof GuideOperation)[]

function readOperation(value: unknown, path: string): GuideOperation {
  const fields = readFields(value, path, OPERATION)
  return {
    capability: readCapability(fields.capability, path),
    instructions: readText(fields.instructions, 20_000, `${path}.instructions must be a bounded string`),
    request: readRequest(fields.request, `${path}.request`),
    response: readResponse(fields.response, `${path}.response`),
    exampleBody: readRecord(fields.exampleBody, `${path}.exampleBody`),
    inputSchema: readRecord(fields.inputSchema, `${path}.inputSchema`),
    officialDocs: readHttpsAddress(fields.officialDocs, `${path}.officialDocs`),
  }
}

const readCapability = (value: unknown, path: string) =>
  MODEL_ACCESS_MEDIA_CAPABILITIES.find((known) => known === value) ?? refuse(`${path}.capability must be supported`)

function readHttpsAddress(value: unknown, label: string): string {
  const text = readText(value, 2048, `${label} must be a URL`)
  const url = parseUrl(text)
  const isHttps = url?.protocol === 'https:' && url.hostname && !url.username && !url.password
  return isHttps ? text : refuse(`${label} must be an HTTPS URL`)
}

function readRequest(value: unknown, path: string): GuideRequest {
  const fields = readFields(value, path, ['path', 'headers', 'multipart', 'bodyModelPath', 'maxRequestBytes'])
  const address = readRelativePath(fields.path, `${path}.path`)
  const headers = readFixedHeaders(fields.headers, `${path}.headers`)
  const multipart = readMultipart(fields.multipart, `${path}.multipart`)
  return {
    path: address,
    ...(headers && { headers }),
    ...(multipart && { multipart }),
    bodyModelPath: readObjectPath(fields.bodyModelPath, `${path}.bodyModelPath`),
    maxRequestBytes: readMaxBytes(fields.maxRequestBytes, `${path}.maxRequestBytes`),
  }
}

function readResponse(value: unknown, path: string): GuideResponse {
  const { mode } = readRecord(value, path)
  if (mode === 'sync') {
    return { mode, media: readMediaList(readFields(value, path, ['mode', 'media']).media, `${path}.media`) }
  }
  if (mode !== 'async') refuse(`${path}.mode must be sync or async`)
  const { taskIdPath, poll } = readFields(value, path, ['mode', 'taskIdPath', 'poll'])
  return { mode, taskIdPath: readObjectPath(taskIdPath, `${path}.taskIdPath`), poll: readPoll(poll, `${path}.poll`) }
}

function readPoll(value: unknown, path: string): GuidePoll {
  const fields = readFields(value, path, ['path', 'headers', 'statusPath', 'succeeded', 'failed', 'media'])
  const readStates = (states: unknown, label: string) =>
    readList(states, 16, `${label} must be a non-empty array with at most 16 entries`, (state, index) =>
      readText(state, 128, `${label}[${index}] must be a bounded string`, /./s),
    )
  const address = readRelativePath(fields.path, `${path}.path`, { isPoll: true })
  const headers = readFixedHeaders(fields.headers, `${path}.headers`)
  return {
    path: address,
    ...(headers && { headers }),
    statusPath: readObjectPath(fields.statusPath, `${path}.statusPath`),
    succeeded: readStates(fields.succeeded, `${path}.succeeded`),
    failed: readStates(fields.failed, `${path}.failed`),
    media: readMediaList(fields.media, `${path}.media`),
  }
}
