/*
 * Runs `createClientEndpoints` against a real temporary folder and a fetch that answers from a
 * variable. A test sets `answer`, drives a client and reads its addresses back, while `asked`
 * records which manifests were requested. A second client opened on the same folder stands for the
 * next start of the app: it shares the saved copy on disk, but nothing in memory.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createClientEndpoints } from './clientEndpoints'
import type { FetchTextResult } from './endpointManifest'

let userDataDir: string
let answer: FetchTextResult
let asked: string[]

beforeEach(() => {
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-endpoints-'))
  // Registered for the running test, so the folder goes away after a failed test as well.
  onTestFinished(() => fs.rmSync(userDataDir, { recursive: true, force: true }))
  asked = []
  answer = { ok: false, detail: 'timeout-8000ms' }
})

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
const open = (realmManifestBaseUrls = {}) =>
  createClientEndpoints(
    { userDataDir, realmManifestBaseUrls },
    {
      log: silent,
      // `answer` is read at the time of the call, so a test can change it between two loads. The
      // query is cut off, which leaves the plain address of the manifest to compare.
      fetchText: async (url) => {
        asked.push(url.replace(/\?.*/, ''))
        return answer
      },
    },
  )
const manifest = (region: string, endpoints: object): FetchTextResult => ({
  ok: true,
  text: JSON.stringify({ region, endpoints }),
})

test('a build without a cloud address starts at once, asks nothing and offers no cloud service', async () => {
  const endpoints = open()
  expect(endpoints.getClientEndpoint('authApiBaseUrl')).toBe('')
  expect(await endpoints.initClientEndpoints()).toEqual({ ok: true })
  await expect(endpoints.loadClientEndpointsForRealm('cn')).rejects.toThrow('realm-manifest-url-unavailable')
  expect(asked).toEqual([])
})

test('the account decides the realm, except for what belongs to the build', async () => {
  // One base address ends in a slash and the other doesn't; the check of `asked` at the end
  // expects the same form for both.
  const endpoints = open({ global: 'https://g.test/', cn: 'https://c.test' })
  expect(endpoints.getClientEndpoint('authApiBaseUrl')).toBe('')
  answer = manifest('global', { authApiBaseUrl: 'https://auth.g.test', heartbeatUrl: 'https://beat.g.test', odd: 1 })
  expect(await endpoints.initClientEndpoints()).toEqual({ ok: true })
  endpoints.setActiveSessionRealm('cn')
  // Choosing a realm loads nothing. Falling back to the global address here would send a cn
  // account's requests to the wrong realm, so it has to be an error.
  expect(() => endpoints.getClientEndpoint('authApiBaseUrl')).toThrow("active realm 'cn' not loaded")
  answer = manifest('cn', { authApiBaseUrl: 'https://auth.c.test', heartbeatUrl: 'https://beat.c.test' })
  await endpoints.loadClientEndpointsForRealm('cn')
  expect(endpoints.getClientEndpoint('authApiBaseUrl')).toBe('https://auth.c.test')
  expect(endpoints.getClientEndpoint('heartbeatUrl')).toBe('https://beat.g.test')
  expect(endpoints.getBuildClientEndpoint('authApiBaseUrl')).toBe('https://auth.g.test')
  expect(asked).toEqual(['https://g.test/endpoint.json', 'https://c.test/endpoint.json'])
})

test('a start with a saved copy waits for nobody, and what the realm tells then counts', async () => {
  answer = manifest('global', { authApiBaseUrl: 'https://old.test' })
  await open({ global: 'https://g.test' }).initClientEndpoints()
  let tell = (_answer: FetchTextResult) => {}
  const told = new Promise<FetchTextResult>((resolve) => {
    tell = resolve
  })
  const next = createClientEndpoints(
    { userDataDir, realmManifestBaseUrls: { global: 'https://g.test' } },
    { log: silent, fetchText: () => told },
  )
  expect(next.getClientEndpoint('authApiBaseUrl')).toBe('https://old.test')
  // The fetch is still pending here: a client that waited for it would hang until the test times
  // out.
  expect(await next.initClientEndpoints()).toEqual({ ok: true })
  tell(manifest('global', { authApiBaseUrl: 'https://new.test' }))
  // The renewal runs behind `initClientEndpoints` and hands out no promise, so the new address has
  // to be polled for.
  await vi.waitFor(() => expect(next.getClientEndpoint('authApiBaseUrl')).toBe('https://new.test'))
})

test('the saved copy carries a start without network, but only for the address that it came from', async () => {
  answer = manifest('global', { authApiBaseUrl: 'https://auth.test' })
  await open({ global: 'https://g.test' }).initClientEndpoints()
  for (const broken of [
    { ok: false, detail: 'ENOTFOUND' },
    { ok: true, text: '<html>' },
  ] satisfies FetchTextResult[]) {
    answer = broken
    const offline = open({ global: 'https://g.test' })
    expect(await offline.initClientEndpoints()).toEqual({ ok: true })
    expect(offline.getClientEndpoint('authApiBaseUrl')).toBe('https://auth.test')
    // The saved copy came from g.test and must not count for another address; with the broken
    // answer nothing else is left, so this start fails.
    expect(await open({ global: 'https://moved.test' }).initClientEndpoints()).toMatchObject({ ok: false })
  }
})
