/*
 * Checks the parts of an invocation without a gateway: request addresses, error texts, bodies with
 * their forms, and stored calls. The bodies use real files in a temporary media store, and the
 * store tests run on a test database, so limits and SQL conditions are exercised rather than
 * mocked. The cases sit right at the limits, so changing a limit or the order of checks shows up
 * here.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeUserData } from '../../../accounts/testAccounts'
import { createTestDatabase } from '../../../localDb/testing/testDatabase'
import { createMediaFiles } from '../../mediaStore'
import { MAX_LOCAL_MEDIA_INPUTS } from '../limits'
import { providerErrorMessage } from './answers'
import { requestUrl } from './connection'
import { formBodyOf } from './formBody'
import {
  createMediaInvocation,
  getMediaInvocation,
  pruneMediaInvocations,
  transitionMediaInvocation,
} from './invocationStore'
import { prepareRequestBody } from './requestBody'

test('a guide leads to the origin of the gateway, and nowhere else', () => {
  expect(requestUrl('https://gateway.example/v1/', '/v1/films?a=b')).toBe('https://gateway.example/v1/films?a=b')
  // The first three fail on the text of the path. The last gets past that and fails when the
  // resolved origin is compared.
  for (const address of ['//evil.example', 'https://evil.example', '/x?to=https://evil.example', '/\\evil.example']) {
    expect(() => requestUrl('https://gateway.example', address), address).toThrow(/调用说明/)
  }
})

const told = (message: string) => ({ error: { message } })
// The long text has 800 characters and is cut to 500, which is 250 repeats. In the case with the
// number 5, the first message present is chosen before its type is looked at, so "other" isn't
// used as a fallback.
test.each([
  [told(`No, Bearer ${'a'.repeat(24)}`), 'No, Bearer [已脱敏]'],
  [told('see https://files.example/a?sig=b and data:image/png;base64,AAAA'), 'see [已脱敏 URL] and [已脱敏 data URL]'],
  [{ message: `key ${'x'.repeat(90)}== no` }, 'key [已脱敏长值] no'],
  [{ msg: 'a '.repeat(400) }, 'a '.repeat(250)],
  [{ error: { message: 5 }, message: 'other' }, '上游拒绝请求'],
  ['<html>', '上游拒绝请求'],
])('%j is told as "%s"', (body, message) => {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  expect(providerErrorMessage(Buffer.from(text))).toBe(message)
})

/**
 * The small byte limit lets a text of 1000 characters go over it once the JSON around it is added.
 */
const request = { path: '/', bodyModelPath: ['input', 'model'], maxRequestBytes: 1000 }
const guide = { modelId: 'm', request }
/**
 * The innermost text sits at the given depth, as the root counts as 0: 24 is the deepest that
 * passes, and 25 fails.
 */
const nested = (depth: number): unknown => (depth ? { a: nested(depth - 1) } : 'end')

test('a body holds the media that it names, and the model of its guide', async () => {
  const files = createMediaFiles(makeUserData())
  const { url, path: file } = await files.keep(Buffer.from('GIF89a picture'), 'image/gif')
  const prepare = (body: unknown, change: Partial<typeof request> = {}) =>
    prepareRequestBody(body, { ...guide, request: { ...request, ...change } }, files)
  const data = `data:image/gif;base64,${fs.readFileSync(file).toString('base64')}`
  // The list under "input" can't hold the key "model", so an object takes its place. An address in
  // the middle of a text stays text.
  const body = { input: ['replaced'], pictures: [url, `see ${url}`] }
  expect(await prepare(body)).toEqual({ input: { model: 'm' }, pictures: [data, `see ${url}`] })
  expect(await prepare(nested(24))).toBeTruthy()
  // The 10,000 zeros and their list make 10,001 values, one too many. JSON.parse is needed for
  // "__proto__", because in an object literal that key would set the prototype rather than create
  // a member.
  for (const [bad, code] of [
    [nested(25), 'REQUEST_INVALID'],
    [Array(10_000).fill(0), 'REQUEST_INVALID'],
    [[], 'REQUEST_INVALID'],
    [JSON.parse('{"__proto__": {"a": 1}}'), 'REQUEST_INVALID'],
    [{ text: 'x'.repeat(1000) }, 'REQUEST_TOO_LARGE'],
    [Array(MAX_LOCAL_MEDIA_INPUTS + 1).fill(url), 'MEDIA_INPUT_INVALID'],
    [{ a: `marnu-media://blobs/${'0'.repeat(64)}.gif` }, 'MEDIA_INPUT_INVALID'],
    [{ a: 'marnu-media://blobs/../../secret.png' }, 'MEDIA_INPUT_INVALID'],
  ] as const) {
    await expect(prepare(bad), JSON.stringify(bad).slice(0, 80)).rejects.toMatchObject({ code })
  }
  // Each path breaks one rule: a forbidden key, the wildcard, an empty key.
  for (const bodyModelPath of [['__proto__', 'x'], ['a', '*'], ['']]) {
    await expect(prepare({}, { bodyModelPath })).rejects.toMatchObject({ code: 'GUIDE_INVALID' })
  }
  // The prepared body feeds the form, so the data URL made from the local file has to be one that
  // the form accepts.
  const form = formBodyOf({ ...(await prepare({ image: [url], n: 1 })) }, [
    { bodyField: 'image', formField: 'image[]', kind: 'image', maxItems: 1 },
  ])
  expect([form.get('n'), form.get('input'), (form.get('image[]') as File).name]).toEqual([
    '1',
    '{"model":"m"}',
    'image-1.gif',
  ])
  expect(path.extname(file)).toBe('.gif')
})

test('an invocation is moved by one caller, and old ones go, but for what is paid and not saved', async () => {
  const { client: db, connection, close } = await createTestDatabase()
  onTestFinished(close)
  const owner = 'global:me'
  const prepared = {
    ...{ ...guide, guideId: 'g', revision: 'r', connection: { providerId: 'pelim' }, inputSchema: {} },
    capability: 'image.generate',
    response: { mode: 'sync', media: [{ path: ['url'], encoding: 'url', kind: 'image' }] },
  } as const
  // Each id stands for one fate when pruning: "prepared", "pending" and "failed" go, while "paid"
  // and "young" stay.
  const ids = ['prepared', 'pending', 'paid', 'failed', 'young']
  for (const id of ids)
    await createMediaInvocation(db, { id, owner, guide: prepared, createdAt: id === 'young' ? 9 : 1 })
  const move = (id: string, to: 'pending' | 'failed', more: object = {}) =>
    transitionMediaInvocation(db, { id, owner }, { from: 'prepared', to, ...more })
  // Both moves expect the state prepared, so just one can win.
  expect(await Promise.all([move('pending', 'pending'), move('pending', 'failed')])).toEqual([true, false])
  await move('paid', 'pending', { responseJson: '{}' })
  await move('failed', 'failed')
  // The wrong owner changes nothing, and "young" is still prepared further down.
  expect(await transitionMediaInvocation(db, { id: 'young', owner: 'x' }, { from: 'prepared', to: 'failed' })).toBe(
    false,
  )
  // The second limit lies in the future, so rows changed a moment ago count as old, and "paid" is
  // kept by its response alone. Of the prepared rows, created at 1 and 9, the limit 5 removes the
  // first.
  await pruneMediaInvocations(db, owner, { preparedBefore: 5, terminalBefore: Date.now() + 1000 })
  const left = connection.prepare('SELECT id FROM media_invocations ORDER BY id').pluck().all()
  expect(left).toEqual(['paid', 'young'])

  expect(await getMediaInvocation(db, { id: 'young', owner: 'x' })).toBeNull()
  expect(await getMediaInvocation(db, { id: 'young', owner })).toMatchObject({ guide: prepared, state: 'prepared' })
  // The changes add up on the same row. The model id stays wrong after the first round, yet the
  // later rounds report the guide, because parsing it comes before the comparison.
  for (const [change, message] of [
    ["model_id = 'other'", '不一致'],
    ["guide_json = '{}'", '不合法'],
    ["guide_json = 'x'", '不是合法 JSON'],
  ]) {
    connection.exec(`UPDATE media_invocations SET ${change} WHERE id = 'young'`)
    await expect(getMediaInvocation(db, { id: 'young', owner })).rejects.toThrow(message)
  }
})
