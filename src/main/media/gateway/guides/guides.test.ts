import { expect, test } from 'vitest'
import { fetchMediaInvocationGuideBatch, parseResolvedGuidePayload, unavailableFromGuideError } from './guideService'
import { parseMediaInvocationGuide } from './parseGuide'

const media = [{ path: ['data', '*', 'url'], encoding: 'url', kind: 'image' }]
const file = { bodyField: 'image', formField: 'image[]', kind: 'image', maxItems: 2 }
const good = {
  schemaVersion: 1,
  guideId: 'films',
  revision: 'r1',
  connection: { providerId: 'pelim' },
  operations: [
    {
      capability: 'video.generate',
      instructions: 'Say what is to be seen.',
      request: {
        path: '/v1/films',
        headers: { 'X-Async': 'on' },
        multipart: [file],
        bodyModelPath: ['model'],
        maxRequestBytes: 1000,
      },
      response: {
        mode: 'async',
        taskIdPath: ['id'],
        poll: { path: '/v1/films/{taskId}', statusPath: ['state'], succeeded: ['done'], failed: ['failed'], media },
      },
      exampleBody: {},
      inputSchema: {},
      officialDocs: 'https://docs.example/films',
    },
  ],
}
const operation = 'guide.operations[0]'
const request = `${operation}.request`
const headers = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, index) => [`X-${index}`, '']))

/** The guide with another value at a path. */
function changed(path: string, value: unknown): unknown {
  const copy = structuredClone(good)
  const keys = path.split('.')
  const last = keys.pop() ?? ''
  const place = keys.reduce((at, key) => at[key] as never, copy as unknown as Record<string, unknown>)
  place[last] = value
  return copy
}
const first = 'operations.0'

test('a guide that keeps to the format is taken as it is', () => {
  expect(parseMediaInvocationGuide(good)).toEqual({ ok: true, value: good })
})

test.each<[path: string, value: unknown, error: string]>([
  ['schemaVersion', 2, 'guide.schemaVersion must be 1'],
  ['guideId', 'a b', 'guide.guideId must be a bounded identifier'],
  ['revision', 'r'.repeat(129), 'guide.revision must be a bounded string'],
  ['connection', [], 'guide.connection must be an object'],
  ['connection.providerId', 'a.b', 'guide.connection.providerId must be a bounded string'],
  ['token', 1, 'guide.token is not a known field'],
  ['operations', [], 'guide.operations must be a non-empty array with at most 16 entries'],
  ['operations', [...good.operations, ...good.operations], 'guide.operations must not contain duplicate capabilities'],
  [`${first}.capability`, 'audio.generate', `${operation}.capability must be supported`],
  [`${first}.officialDocs`, 5, `${operation}.officialDocs must be a URL`],
  [`${first}.officialDocs`, 'http://docs.example', `${operation}.officialDocs must be an HTTPS URL`],
  [`${first}.officialDocs`, 'https://me:word@docs.example', `${operation}.officialDocs must be an HTTPS URL`],
  [`${first}.response.mode`, 'later', `${operation}.response.mode must be sync or async`],
  ...['v1', '//evil.example', '/a://b', '/a\\b', '/a\tb'].map((path): [string, string, string] => [
    `${first}.request.path`,
    path,
    `${request}.path must be a relative HTTP path`,
  ]),
  [`${first}.request.path`, '/v1/{taskId}', `${request}.path cannot contain {taskId}`],
  [`${first}.request.path`, '/v1/{model}', `${request}.path contains an unsupported template`],
  [`${first}.response.poll.path`, '/{taskId}/{id}', `${operation}.response.poll.path contains an unsupported template`],
  [`${first}.request.headers`, headers(17), `${request}.headers must be an object with at most 16 fields`],
  [
    `${first}.request.headers`,
    { Authorization: 'x' },
    `${request}.headers.Authorization is not an allowed fixed header`,
  ],
  [
    `${first}.request.headers`,
    { [`X${'a'.repeat(64)}`]: '' },
    `${request}.headers.X${'a'.repeat(64)} is not an allowed fixed header`,
  ],
  [`${first}.request.headers`, { 'X-A': 'a\nHost: b' }, `${request}.headers.X-A must be a bounded string`],
  [`${first}.request.multipart`, [file, file], `${request}.multipart must not repeat bodyField`],
  [`${first}.request.multipart.0.formField`, '[]', `${request}.multipart[0].formField must be a bounded string`],
  [`${first}.request.multipart.0.kind`, 'text', `${request}.multipart[0].kind must be image, video or audio`],
])('%s as %j is refused', (path, value, error) => {
  expect(parseMediaInvocationGuide(changed(path, value))).toEqual({ ok: false, error })
})

test.each([
  [{ modelId: 'm', guide: { ...good, schemaVersion: 2 } }, 'CLIENT_UPGRADE_REQUIRED'],
  [{ modelId: 'm', guide: { ...good, schemaVersion: '2' } }, 'GUIDE_INVALID'],
  [{ modelId: 'other', guide: good }, 'GUIDE_INVALID'],
  ['nonsense', 'GUIDE_INVALID'],
])('a guide that can not be used says why', (payload, errorCode) => {
  const read = () => parseResolvedGuidePayload(payload, 'm')
  expect(read).toThrow(expect.objectContaining({ code: errorCode }))
  try {
    read()
  } catch (error) {
    expect(unavailableFromGuideError('m', error)).toMatchObject({ modelId: 'm', errorCode, retryable: false })
  }
})

test('a model that all guides name more than once has none of them', async () => {
  const guides = [{ modelId: 'a' }, { modelId: 'b', guide: 1 }, { modelId: 'a' }, { modelId: 'a' }, { modelId: '' }, 5]
  const { byModel, duplicateModelIds } = await fetchMediaInvocationGuideBatch(async () => ({ guides }))
  expect([...byModel]).toEqual([['b', { modelId: 'b', guide: 1 }]])
  expect([...duplicateModelIds]).toEqual(['a'])
  await expect(fetchMediaInvocationGuideBatch(async () => ({ guides: Array(257).fill({}) }))).rejects.toThrow('目录')
})
