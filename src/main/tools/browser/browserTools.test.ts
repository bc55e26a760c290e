/*
 * Drives the browser tools through an MCP client and server linked in memory, while the browser,
 * the session's stored mode and the answers of user and reviewer are faked. A scene sets those
 * answers, and the tests then compare how often the user was asked with what reached the browser.
 * Most calls therefore go the whole way through schema, admission, consent and request. The last
 * test checks the cutting of long answers directly.
 */
import type { PermissionMode } from '@marnu/maker-shared/permissionModes'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, test, vi } from 'vitest'
import type { BrowserBackendKind, BrowserRuntimeRequest, BrowserRuntimeResult } from '../../browser/types'
import type { ToolResult } from '../framework'
import { createBrowserTools } from './index'
import { resultText } from './resultContent'

/**
 * What differs from the plain case, in which the mode is ask, no plan is being made, and both user
 * and reviewer allow.
 */
interface Scene {
  readonly recipes?: object
  readonly mode?: PermissionMode
  readonly planning?: number
  readonly decision?: object
  readonly verdict?: 'allow' | 'block' | 'ask'
  readonly rights?: object
}

async function open({ mode = 'ask', planning = 0, decision, verdict = 'allow', rights, recipes = {} }: Scene = {}) {
  const ask = vi.fn(async () => ({ kind: 'permission', behavior: 'allow', ...decision }) as never)
  const done: BrowserRuntimeRequest[] = []
  const call = async (request: BrowserRuntimeRequest): Promise<BrowserRuntimeResult> => {
    const { action } = request
    // Answered before the request is recorded, because describing only fills in the question to
    // the user. So done lists what the tools themselves sent.
    if (action === 'describe') return { ok: true, action, data: { url: 'http://a.test/', request: { kind: 'click' } } }
    done.push(request)
    return { ok: true, action, data: { snapshot: '- button "Send"\n- link' } }
  }
  const setBackend = vi.fn(async (kind: BrowserBackendKind) => kind)
  const server = createBrowserTools({
    browser: async () => ({ call, kind: 'rsb-webview' }),
    setBackend,
    recipes: recipes as never,
    consent: {
      // Whatever is queried, the database answers with the mode and planning of the scene.
      captureOwner: () => ({ db: { queryOne: async () => ({ mode, planning }) }, isCurrent: () => true }) as never,
      questions: { ask, dismiss: () => {} },
      rightsOf: () => rights as never,
    },
    review: async () => ({ verdict, ground: 'model' }),
    note: () => {},
  })
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  const made = await server.create({ agentKind: 'pi', workingDir: '/work', sessionId: 's' })
  // Both ends connect at once, because the client's connect waits until the server has answered
  // its greeting.
  await Promise.all([made.connect(there), client.connect(here)])
  const use = async (tool: string, args: object): Promise<string> => {
    // The tab is a default that a test can override. Tools without a tab in their shape have it
    // stripped by Zod.
    const result = await client.callTool({ name: `browser_${tool}`, arguments: { tab: 't', ...args } })
    return (result as ToolResult).content.map((part) => (part.type === 'text' ? part.text : part.type)).join('\n')
  }
  return { use, ask, done, setBackend }
}

const click = { kind: 'click', ref: 'e1' }

// The session is making a plan, in which a click would be refused. A wait, and a batch that only
// hovers, name no deed and so never come to the question of consent.
test('looking asks nobody, also in the midst of acts', async () => {
  const { use, ask, done } = await open({ planning: 1 })
  expect(await use('read', {})).toBe('{"ok":true}\n- button "Send"\n- link')
  for (const what of [
    { kind: 'wait', text: 'Hi' },
    { kind: 'batch', actions: [{ kind: 'hover', ref: 'e1' }] },
  ]) {
    await use('act', what)
  }
  await use('log', { of: 'response', filter: '/data' })
  expect(done.map(({ action }) => action)).toEqual(['snapshot', 'act', 'act', 'responseBody'])
  expect(ask).not.toHaveBeenCalled()
})

// The numbers say how often the user is asked, the last column whether the click reaches the
// browser. 0 with false is a refusal that the user isn't troubled with; 0 with true goes ahead
// unasked.
test.each<[string, Scene, asked: number, done: boolean]>([
  ['asks first', {}, 1, true],
  ['asks first and hears no', { decision: { behavior: 'deny' } }, 1, false],
  ['edits unasked', { mode: 'acceptEdits' }, 1, true],
  ['has a reviewer who agrees', { mode: 'auto' }, 0, true],
  ['has a reviewer who refuses', { mode: 'auto', verdict: 'block' }, 0, false],
  ['has a reviewer who leaves it to the user', { mode: 'auto', verdict: 'ask' }, 1, true],
  ['may do everything', { mode: 'bypassPermissions' }, 0, true],
  ['makes a plan', { mode: 'bypassPermissions', planning: 1 }, 0, false],
  ['has a turn with fewer rights', { mode: 'bypassPermissions', rights: { trust: 'away', reach: 'ask' } }, 1, true],
  ['has a turn of others', { mode: 'bypassPermissions', rights: { trust: 'others', reach: 'auto' } }, 0, false],
  ['may only talk', { mode: 'bypassPermissions', rights: { trust: 'others', reach: 'words' } }, 0, false],
])('a click follows the rights of a session that %s', async (_, scene, asked, isDone) => {
  const { use, ask, done } = await open(scene)
  expect(await use('act', click)).toContain(isDone ? '"ok":true' : 'errorCode')
  expect([ask.mock.calls.length, done.length]).toEqual([asked, isDone ? 1 : 0])
  // The question shows what describe answered, not the raw arguments: the ref e1 is gone, and the
  // page's address has been added.
  if (asked)
    expect(ask).toHaveBeenCalledWith('s', expect.objectContaining({ input: { page: 'http://a.test/', kind: 'click' } }))
})

test('"always" counts for the same kind of deeds, and only in the own turns of the user', async () => {
  // An answer with permissionUpdates is the user's "always".
  const { use, ask } = await open({ decision: { permissionUpdates: [{}] } })
  const script = { kind: 'evaluate', fn: '1' }
  const upload = { kind: 'upload', ref: 'e1', paths: ['a'] }
  // The numbers are running totals. The second click is covered by the first. The batch asks again
  // because of its script, which also covers the later wait, since its fn makes it a script. The
  // upload is a third kind, and the last batch holds only kinds that are already allowed.
  for (const [deed, asked] of [
    [click, 1],
    [click, 1],
    [{ kind: 'batch', actions: [click, script] }, 2],
    [{ kind: 'wait', fn: '() => true' }, 2],
    [upload, 3],
    [{ kind: 'batch', actions: [upload, script, click] }, 3],
  ] as const) {
    await use('act', deed)
    expect(ask, JSON.stringify(deed)).toHaveBeenCalledTimes(asked)
  }
  await use('environment', { storage: 'local' })
  expect(ask).toHaveBeenCalledTimes(4)
})

test('the tabs of the user’s own browser close only by leave, and nobody else leads agents there', async () => {
  const own = await open()
  await own.use('close', { tab: 't' })
  expect(own.ask).not.toHaveBeenCalled()
  await own.use('close', { tab: 'user-1a-2' })
  await own.use('navigate', { tab: 'user-1a-2', url: 'http://b.test/' })
  // Two questions for two deeds, because a plain yes without permissionUpdates isn't kept for the
  // next call.
  expect(own.ask).toHaveBeenCalledTimes(2)
  await own.use('tabs', { ofUser: true })
  expect(own.done.at(-1)).toEqual({ action: 'tabs', profile: 'user' })
  // Even the widest reach doesn't help a turn of others. Merely listing or reading the user's tabs
  // is refused, and nothing gets to the browser.
  const others = await open({ mode: 'bypassPermissions', rights: { trust: 'others', reach: 'bypassPermissions' } })
  for (const [tool, args] of [
    ['tabs', { ofUser: true }],
    ['read', { tab: 'user-1a-2' }],
  ] as const) {
    expect(await others.use(tool, args)).toContain("nobody else's message reaches them")
  }
  expect(others.done).toEqual([])
})

test('the browser of all agents changes only once the user agrees', async () => {
  const { use, ask, setBackend } = await open({ decision: { behavior: 'deny' } })
  expect(await use('choose', { browser: 'external' })).toContain('PERMISSION_DENIED')
  expect(setBackend).not.toHaveBeenCalled()
  // The earlier no isn't remembered, so the same call asks once more and now hears yes.
  ask.mockResolvedValue({ kind: 'permission', behavior: 'allow' } as never)
  expect(await use('choose', { browser: 'external' })).toContain('"browser":"external"')
  expect(setBackend).toHaveBeenCalledWith('external')
})

test('the next choice of files is answered beforehand', async () => {
  const { use, ask, done } = await open()
  await use('act', { kind: 'fileChooser', paths: ['a.txt'] })
  expect(ask).toHaveBeenCalledWith('s', expect.objectContaining({ toolName: 'browser_files' }))
  // A choice of files is an action of its own: the fields lie flat beside action instead of inside
  // a request, and the tab has become targetId.
  expect(done).toEqual([{ action: 'fileChooser', kind: 'fileChooser', targetId: 't', paths: ['a.txt'] }])
})

test('a long answer is cut, and stays within its limit whatever stands in it', () => {
  // 998 letters and two quotation marks make exactly 1000 characters, the longest answer that
  // stays whole.
  const whole = JSON.stringify('a'.repeat(998))
  expect(resultText('a'.repeat(998), 1000)).toBe(whole)
  // Both characters double when escaped, so 4000 become 8000. Cutting the raw text to 1000 would
  // still overshoot the limit.
  const cut = resultText('"\n'.repeat(2000), 1000)
  expect(cut.length).toBeLessThanOrEqual(1000)
  expect(JSON.parse(cut)).toMatchObject({ truncated: true, limit: 1000 })
  expect(resultText(undefined)).toBe('null')
})
