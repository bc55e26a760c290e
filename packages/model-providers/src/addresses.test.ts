import { expect, test } from 'vitest'
import { appendProviderRequestPath, isLoopbackProviderUrl, isProviderRequestPath, isSafeUrl } from './addresses'
import { bindProviderPresetRuntime, providerEndpointBindings, rebaseModelRoutes } from './endpointBinding'
import { providerBaseUrlForApi } from './wireProtocols'

test.each([
  ['http://127.0.0.1:11434/v1', true],
  ['http://[::1]:8080', true],
  ['https://LOCALHOST/v1', true],
  ['http://127.1', false],
  ['http://0x7f000001', false],
  ['http://user@localhost', false],
  ['http://127.0.0.1@evil.example', false],
  ['http://localhost.evil.example', false],
  ['ftp://localhost', false],
])('a provider without a key may run at %s: %s', (address, expected) => {
  expect(isLoopbackProviderUrl(address)).toBe(expected)
})

test.each([
  ['https://cloud.example/captcha', true],
  ['http://127.0.0.1:80/captcha', true],
  ['http://cloud.example/captcha', false],
  ['https://user:secret@cloud.example', false],
  ['http://localhost.evil.example', false],
  ['file:///captcha', false],
  ['', false],
])('nobody on the way to "%s" reads or changes anything: %s', (address, expected) => {
  expect(isSafeUrl(address)).toBe(expected)
})

test.each([
  ['/v1/messages?beta=true', true],
  ['/v1/%2e%2e/admin', false],
  ['/v1/..', false],
  ['/v1%2fadmin', false],
  ['//evil.example/v1', false],
  ['/v1/%zz', false],
  ['/v1#part', false],
  ['v1', false],
])('request path %s is accepted: %s', (path, expected) => {
  expect(isProviderRequestPath(path)).toBe(expected)
})

test('a request path joins the path and the query of its base', () => {
  expect(appendProviderRequestPath('https://a.test/v1/?key=1#x', '/chat?b=2')).toBe('https://a.test/v1/chat?key=1&b=2')
  expect(() => appendProviderRequestPath('https://me:secret@a.test', '/chat')).toThrow('invalid provider base URL')
})

const azure = 'https://{resource}.openai.azure.com/openai/v1'
test.each([
  ['{endpoint}', 'http://10.0.0.2:8000', 'http://10.0.0.2:8000/v1'],
  ['{endpoint}', 'https://a.test/api/v4/', 'https://a.test/api/v4'],
  ['{endpoint}/models', 'https://a.test', 'https://a.test/v1/models'],
  [azure, 'https://my-team.cognitiveservices.azure.com/openai', 'https://my-team.cognitiveservices.azure.com/openai'],
  [
    'https://{location}-aiplatform.googleapis.com/v1',
    'https://aiplatform.googleapis.com/v1',
    'https://aiplatform.googleapis.com/v1',
  ],
  ['https://{zone}.a.test/{zone}', 'https://eu.a.test/eu/', 'https://eu.a.test/eu'],
])('the template %s bound to %s gives %s', (baseUrl, typed, expected) => {
  expect(bindProviderPresetRuntime({ baseUrl }, typed).baseUrl).toBe(expected)
})

test.each([
  ['{endpoint}', 'https://a.test?key=1'],
  ['{endpoint}', 'https://{host}/v1'],
  [azure, 'https://my-team.openai.azure.com/openai/deployments/x'],
  [azure, 'https://openai.azure.com.evil.example/openai'],
  ['https://{zone}.a.test/{zone}', 'https://eu.a.test/us'],
])('the template %s does not fit %s', (template, typed) => {
  expect(providerEndpointBindings(template, typed)).toBeUndefined()
})

test('a server of its own takes the list and the routes of its preset along', () => {
  const lmstudio = {
    baseUrl: 'http://127.0.0.1:1234/v1',
    modelsUrl: 'http://127.0.0.1:1234/v1/models',
    models: [{ id: 'a', route: { baseUrl: 'http://127.0.0.1:1234/api' } }],
  }
  expect(bindProviderPresetRuntime(lmstudio, 'http://localhost:4321/v1')).toEqual({
    baseUrl: 'http://localhost:4321/v1',
    modelsUrl: 'http://localhost:4321/v1/models',
    models: [{ id: 'a', route: { baseUrl: 'http://localhost:4321/api' } }],
  })
})

test('a moved provider takes along the routes on its own server only', () => {
  const models = ['https://a.test/v1/', 'https://a.test/beta?x=1', 'https://b.test/v1'].map((baseUrl) => ({
    route: { baseUrl },
  }))
  const moved = rebaseModelRoutes(models, 'https://a.test/v1', 'http://c.test:1/api')
  expect(moved.map(({ route }) => route.baseUrl)).toEqual([
    'http://c.test:1/api',
    'http://c.test:1/beta?x=1',
    'https://b.test/v1',
  ])
})

test('Gemini has one address for each protocol', () => {
  const origin = 'https://generativelanguage.googleapis.com'
  expect(providerBaseUrlForApi(`${origin}/v1beta/openai/`, 'google-generative-ai')).toBe(`${origin}/v1beta`)
  expect(providerBaseUrlForApi(`${origin}/v1beta`, 'openai-completions')).toBe(`${origin}/v1beta/openai`)
  expect(providerBaseUrlForApi('https://a.test/v1beta/openai/', 'google-generative-ai')).toBe(
    'https://a.test/v1beta/openai/',
  )
})
