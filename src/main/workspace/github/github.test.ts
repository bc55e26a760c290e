import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ProgramUnavailableError } from '../../foundation/publishedProgram'
import { makeTestDir } from '../../foundation/testProcesses'
import { createGhLogin, readCodePage } from './ghLogin'
import { createGhProgram, createGhTokenSource, ghAssetSuffix } from './ghProgram'
import { assertSafeBaseUrl, GithubClient } from './githubClient'
import { githubConnection } from './githubConnection'
import { fetchPrRemote } from './pullRequestStatus'
import { createTokenStore } from './tokenStore'

type Answer = readonly [status: number, body: unknown, headers?: Record<string, string>]

let answers: Record<string, Answer>
let asked: string[]
let server: http.Server
let url: string

beforeEach(async () => {
  answers = {}
  asked = []
  server = http.createServer((request, response) => {
    asked.push(`${request.url} ${request.headers.authorization}`)
    const [status, body, headers] = answers[request.url ?? ''] ?? [404, {}]
    response.writeHead(status, headers).end(JSON.stringify(body))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => void server.close())

test.each<[string, Answer, string]>([
  ['a user', [200, { login: 'ada-1' }], 'connected'],
  ['a name that is none', [200, { login: 'ada_1' }], 'network'],
  ['a name that is too long', [200, { login: 'a'.repeat(40) }], 'network'],
  ['a refusal', [401, {}], 'auth'],
  ['a prohibition', [403, {}], 'forbidden'],
  ['a redirect', [302, {}, { location: '/elsewhere' }], 'network'],
])('%s from GitHub says how the connection stands', async (_, answer, status) => {
  answers = { '/user': answer, '/elsewhere': [200, { login: 'mallory' }] }
  const options = { apiUrl: url, readGh: async () => null, readFallback: () => 'mine', fetch }
  expect((await githubConnection(options)).connection).toMatchObject({ status, source: 'token' })
  expect(asked).toEqual(['/user Bearer mine'])
})

test('without a token nobody is asked', async () => {
  const options = { apiUrl: url, readGh: async () => null, readFallback: () => null, fetch }
  expect((await githubConnection(options)).connection).toEqual({ status: 'missing' })
  expect(asked).toEqual([])
})

test('the token goes to no other host, also when GitHub sends one there', async () => {
  const others: string[] = []
  const other = http.createServer((request, response) => {
    others.push(request.url ?? '')
    response.end('{}')
  })
  await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve))
  const client = new GithubClient({ baseUrl: url, token: 'secret', fetchImpl: fetch })
  answers = {
    '/moved': [301, {}, { location: '/here' }],
    '/here': [200, { found: true }],
    '/away': [302, {}, { location: `http://127.0.0.1:${(other.address() as AddressInfo).port}/steal` }],
  }
  expect(await client.get('/moved')).toEqual({ found: true })
  await expect(client.get('/away')).rejects.toThrow('refused cross-host redirect')
  expect(others).toEqual([])
  other.close()
})

test.each([
  ['https://api.github.com', true],
  ['http://127.0.0.1:80/x', true],
  ['http://github.example.com', false],
  ['https://user:pass@api.github.com', false],
  ['file:///etc/passwd', false],
])('%s can be asked with a token: %s', (address, isSafe) => {
  if (isSafe) expect(() => assertSafeBaseUrl(address)).not.toThrow()
  else expect(() => assertSafeBaseUrl(address)).toThrow('baseUrl')
})

test('a pull request has a state even when its review can not be read', async () => {
  const client = new GithubClient({ baseUrl: url, token: 'x', fetchImpl: fetch })
  const pull = { state: 'open', draft: true, merged: false, title: 'T', html_url: 'h', head: { ref: 'fix' } }
  answers = { '/repos/a/b/pulls/3': [200, pull], '/graphql': [200, { errors: [{ message: 'no' }], data: {} }] }
  const status = await fetchPrRemote(client, { owner: 'a', repo: 'b', prNumber: 3 }, { debug() {} })
  expect(status).toMatchObject({ state: 'open', draft: true, branch: 'fix', unresolved_count: null, checks: null })
})

test('a stored token is there for its host alone', () => {
  const stored = new Map<string, string>()
  const secrets = {
    read: (key: string) => stored.get(key) ?? null,
    write: (key: string, text: string) => Boolean(stored.set(key, text)),
    remove: (key: string) => void stored.delete(key),
  }
  createTokenStore(secrets, 'github.com').write('secret')
  expect(createTokenStore(secrets, 'github.com').read()).toBe('secret')
  expect(createTokenStore(secrets, 'evil.example').read()).toBe(null)
})

test('the login of the program is asked for by host, and kept for a while', async () => {
  const runs: string[] = []
  const source = createGhTokenSource(async (args) => {
    runs.push(args.join(' '))
    return args.includes('github.com') ? 'token\n' : ''
  })
  expect([await source.readToken('github.com'), await source.readToken('github.com')]).toEqual(['token', 'token'])
  expect(await source.readToken('other')).toBe(null)
  expect(runs).toEqual(['auth token --hostname github.com', 'auth token --hostname other'])
})

test('the program comes from GitHub for this very computer, and only when its bytes are the published ones', async () => {
  expect(ghAssetSuffix('darwin', 'arm64')).toBe('macOS_arm64.zip')
  expect(ghAssetSuffix('win32', 'x64')).toBe('windows_amd64.zip')
  expect(ghAssetSuffix('linux', 'riscv64')).toBe(undefined)

  const folder = fs.realpathSync(makeTestDir())
  fs.mkdirSync(path.join(folder, 'gh_9.1.0/bin'), { recursive: true })
  fs.writeFileSync(path.join(folder, 'gh_9.1.0/bin/gh'), 'the program')
  const archive = execFileSync('tar', ['-czf', '-', '-C', folder, 'gh_9.1.0'])
  const name = `gh_9.1.0_${ghAssetSuffix()}`
  const address = `https://github.com/cli/cli/releases/download/v9.1.0/${name}`
  const install = (published: Buffer) => {
    const digest = `sha256:${createHash('sha256').update(published).digest('hex')}`
    const assets = [{ name, size: archive.length, digest, browser_download_url: address }]
    const answer = async (url: unknown) =>
      url === address ? new Response(archive) : Response.json({ tag_name: 'v9.1.0', assets })
    return createGhProgram(path.join(folder, 'own'), answer).install(new AbortController().signal)
  }
  await expect(install(Buffer.from('other'))).rejects.toThrow('not the one that was published')
  await install(archive)
  const { binary } = JSON.parse(fs.readFileSync(path.join(folder, 'own/current.json'), 'utf8'))
  expect(fs.readFileSync(path.join(folder, 'own', binary), 'utf8')).toBe('the program')
  fs.rmSync(folder, { recursive: true })
})

test('the page that asks for the code is one of the host', () => {
  const said = (address: string) =>
    `! First copy your one-time code: 0A1B-2C3D\nOpen this URL to continue in your web browser: ${address}\n`
  const address = 'https://github.com/login/device'
  expect(readCodePage(said(address), 'github.com')).toEqual({ address, userCode: '0A1B-2C3D' })
  expect(readCodePage(said('https://github.com.evil.example/x'), 'github.com')).toBe(null)
  expect(readCodePage('! First copy your one-time code: 0A1B-2C3D\n', 'github.com')).toBe(null)
})

test.each([
  [
    'there is no program for it',
    { failure: new ProgramUnavailableError('release-unavailable') },
    'release-unavailable',
  ],
  ['the download breaks off', { failure: new Error('socket hang up') }, 'install-failed'],
  ['the program does not start', { file: '/nowhere/gh' }, 'start-failed'],
  ['the user takes too long', { file: process.execPath, isLate: true }, 'late'],
  // Node doesn't know the words that are meant for gh, and says so.
  ['the program refuses', { file: process.execPath }, 'failed'],
])('when %s, the login says so in a way that can be translated', async (_, given, reason) => {
  const { file, failure, isLate } = { file: undefined, failure: undefined, isLate: false, ...given }
  const program = {
    find: async () => (file ? { path: file } : undefined),
    install: () => Promise.reject(failure),
    installPercent: () => undefined,
  }
  const logger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
  const network = { resolveProxy: async () => null }
  if (isLate) vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(AbortSignal.abort())
  const login = createGhLogin({ program, host: 'github.com', network, logger })
  expect(await login.logIn(() => {})).toMatchObject({ ok: false, reason })
})
