import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { silentLogger } from '../sessions/records.testing'
import type { EngineRequest } from './engine/protocol'
import { createWebBrowser, type WebBrowserOptions } from './index'
import { createManagedTabs } from './managed/tabs'

/** The host's half, with an engine that knows one site. */
function openBrowser() {
  const asked: string[] = []
  const helper = Object.assign(new EventEmitter(), {
    kill() {},
    send({ id, call, input }: EngineRequest) {
      const { url = '', tabId = '' } = (input ?? {}) as { readonly url?: string; readonly tabId?: string }
      asked.push(`${call} ${url || tabId}`)
      const isThere = !url.includes('nowhere')
      const reply = isThere ? { ok: true, value: { url, title: 'Site' } } : { ok: false, message: 'no such site' }
      queueMicrotask(() => helper.emit('message', { id, ...reply }))
    },
  })
  const { keeper: tabs } = createManagedTabs(silentLogger)
  let deleteSession = (_: string) => {}
  const browser = createWebBrowser({
    shell: {
      startHelper: () => helper,
      browserProgram: async () => 'browser',
      paths: { downloads: '/tmp', app: '/tmp' },
    } as unknown as WebBrowserOptions['shell'],
    ...{
      tabs,
      t: (key) => key,
      log: silentLogger,
      router: { serve: () => () => {} },
      profileDir: () => '/tmp/none',
      attachedDir: () => '',
    },
    ...{ workingDirOf: async () => null, isPathAllowed: () => true, captchaAddress: async () => undefined },
    onSessionDeleted(listener) {
      deleteSession = listener
      return () => {}
    },
  })
  const open = (url: string, sessionId = 's') => browser.call({ action: 'open', url }, { sessionId })
  const countOf = async (sessionId: string) => (await tabs.list(sessionId)).tabs.length
  return { open, countOf, asked, deleteSession: (id: string) => deleteSession(id) }
}

test('a page that does not open leaves no tab', async () => {
  const { open, countOf } = openBrowser()
  expect(await open('http://nowhere.test/')).toMatchObject({ ok: false, message: 'no such site' })
  expect(await countOf('s')).toBe(0)
})

test('the pages of a session end with it, and those of others go on', async () => {
  const { open, countOf, asked, deleteSession } = openBrowser()
  const { data } = (await open('http://site.test/')) as { data: { targetId: string } }
  await open('http://site.test/', 'other')
  deleteSession('s')
  await expect.poll(() => asked).toContain(`close ${data.targetId}`)
  expect([await countOf('s'), await countOf('other')]).toEqual([0, 1])
})
