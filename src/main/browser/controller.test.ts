import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { silentLogger } from '../sessions/records.testing'
import { type BackendControllerOptions, createBackendController } from './controller'

type Handler = (caller: unknown, payload?: unknown) => Promise<unknown>

let dir: string
let requests: Readonly<Record<string, Handler>>
const embedded = {
  call: vi.fn(async ({ action }: { readonly action: string }) => ({ ok: true as const, action, data: {} })),
}

beforeEach(() => {
  dir = path.join(makeTestDir(), 'agent-browser')
})

const openController = () =>
  createBackendController({
    ...{ dir, t: (key: string) => key, log: silentLogger, owner: { push: () => {} }, env: { PATH: '' } },
    onAccessChanged() {},
    projects: { workingDirOf: async () => null, isPathAllowed: () => true, attachedDir: () => '' },
    embedded: async () => embedded,
    router: {
      serve: (_: unknown, handlers: { readonly agentBrowser: typeof requests }) => {
        requests = handlers.agentBrowser
        return () => {}
      },
    } as unknown as BackendControllerOptions['router'],
    shell: {
      ...{ facts: { platform: 'linux' }, paths: { home: dir, workers: dir }, bridge: {} },
      browserProgram: () => Promise.reject(new Error('there is none')),
      opener: { trashItem: async () => {} },
    } as unknown as BackendControllerOptions['shell'],
    resolveProxy: async () => null,
  })

test('one browser is active, and the choice outlasts the app', async () => {
  const browser = openController()
  await browser.call({ action: 'tabs' }, { sessionId: 'a' })
  expect(embedded.call).toHaveBeenCalledOnce()
  await expect(requests.setKind?.({}, { kind: 'chrome' })).rejects.toThrow('[INVALID_PARAMS]')
  await expect(requests.setKind?.({}, 'external')).rejects.toThrow('set-kind payload')
  expect(browser.getCurrentBackendKind()).toBe('rsb-webview')
  expect(await requests.setKind?.({}, { kind: 'external' })).toEqual({ ok: true, active: 'external' })
  expect(await browser.call({ action: 'tabs' }, { sessionId: 'a' })).toMatchObject({ ok: true, data: { tabs: [] } })
  expect(embedded.call).toHaveBeenCalledOnce()
  await browser.dispose()
  // As a kill leaves it.
  fs.mkdirSync(path.join(dir, 'copied-logins.half'))
  const next = openController()
  expect(next.kind).toBe('external')
  await next.call({ action: 'stop' }, { sessionId: 'a' })
  expect(fs.readdirSync(dir)).toEqual(['settings.json'])
  expect(await requests.reset?.({})).toEqual({ ok: true, active: 'rsb-webview' })
  await next.dispose()
})

test('copied logins are off, need the browser that can use them, and go for good', async () => {
  const browser = openController()
  expect(await requests.getState?.({})).toMatchObject({ useRealProfile: false, source: null })
  await expect(requests.setUseRealProfile?.({}, { enabled: 1 })).rejects.toThrow('[INVALID_PARAMS]')
  await expect(requests.setUseRealProfile?.({}, { enabled: true })).rejects.toThrow('[PRECONDITION_FAILED]')
  await requests.setKind?.({}, { kind: 'external' })
  await expect(requests.setUseRealProfile?.({}, { enabled: true })).rejects.toThrow('[NO_CHROMIUM]')
  expect(await requests.getState?.({})).toMatchObject({ useRealProfile: false })
  fs.mkdirSync(path.join(dir, 'copied-logins'))
  expect(await requests.setUseRealProfile?.({}, { enabled: false })).toEqual({ ok: true, enabled: false })
  expect(fs.readdirSync(dir)).toEqual(['settings.json'])
  await browser.dispose()
})

test('the browser that the user has open is closed to agents until the user lets them in', async () => {
  const browser = openController()
  const ask = () => browser.call({ action: 'tabs', profile: 'user' }, { sessionId: 'a' })
  expect(await requests.getState?.({})).toMatchObject({ userBrowser: { enabled: false, address: '' } })
  expect(await ask()).toMatchObject({ ok: false, errorCode: 'BROWSER_RUNTIME_UNAVAILABLE' })
  for (const address of ['http://site.test:9222', 'file:///etc/passwd', 'http://a:b@127.0.0.1:9222']) {
    await expect(requests.setUserBrowser?.({}, { enabled: true, address })).rejects.toThrow('[INVALID_PARAMS]')
  }
  const access = { enabled: true, address: 'http://127.0.0.1:1' }
  expect(await requests.setUserBrowser?.({}, { ...access, address: ' 127.0.0.1:1/json ' })).toEqual(access)
  expect(await requests.getState?.({})).toMatchObject({ userBrowser: access })
  const failed = await ask()
  expect(!failed.ok && failed.message).toMatch(/using the configured Chrome endpoint \(http:\/\/127.0.0.1:1\)/)
  await browser.dispose()
}, 30_000)
