/*
 * Tests how sessions are shared, given up and started anew, and how pages are followed after a
 * click or a navigation. For the sessions, scene links the real client to servers in memory whose
 * delay stands for a slow browser. The page functions get scripted tab lists instead, so each look
 * at the browser takes the next prepared answer.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, test } from 'vitest'
import { createChromeMcp, describeChromeMcpFailure } from './chromeMcp'
import { openChromeMcpTab, resolveTargetAfterNavigation, verifyStableNavigation } from './pages'

const target = { userDataDir: '/home/ada/chrome' }

/** Servers whose browser answers after so long. */
function scene(answerMs: number, attachMs?: number) {
  const servers: McpServer[] = []
  const ended = new Set<McpServer>()
  // Runs once for each session that is started, so the length of servers tells how often that
  // happened.
  const open = () => {
    const [here, there] = InMemoryTransport.createLinkedPair()
    const server = new McpServer({ name: 'browser', version: '1' })
    // Attaching ends with a call of list_pages, so this delay decides how long an attach takes.
    server.registerTool('list_pages', {}, async () => {
      await wait(answerMs)
      return { content: [], structuredContent: { pages: [] } }
    })
    server.server.onclose = () => void ended.add(server)
    servers.push(server)
    void server.connect(there)
    return here
  }
  const mcp = createChromeMcp({ open, ...(attachMs !== undefined && { attachMs }) })
  return { mcp, servers, ended: () => ended.size }
}

test('whoever leaves takes the way to the browser from nobody else', async () => {
  const { mcp, servers, ended } = scene(60)
  const leaving = new AbortController()
  // Both calls come before the browser answers, so they share one attach with two waiters. The
  // abort takes one away, and the other keeps the attach alive.
  const [first, second] = [mcp.getChromeMcpSession(target, leaving.signal), mcp.getChromeMcpSession(target)]
  leaving.abort(new Error('the user has stopped it'))
  await expect(first).rejects.toThrow('the user has stopped it')
  const session = await second
  expect(await mcp.getChromeMcpSession(target)).toBe(session)
  expect(servers).toHaveLength(1)
  // The server ends by itself: the next call starts another one, which counts the pages anew.
  await servers[0]?.close()
  const next = await mcp.getChromeMcpSession(target)
  expect(next.id).not.toBe(session.id)
  await mcp.close()
  // The test closed one server itself, and mcp.close ended the other.
  expect(ended()).toBe(2)
})

test('nothing goes on for which nobody waits any more', async () => {
  // The answer would take ten seconds but the limit is 30 ms, so the time limit is what ends the
  // wait.
  const { mcp, servers, ended } = scene(10_000, 30)
  await expect(mcp.getChromeMcpSession(target)).rejects.toThrow(
    'Chrome MCP existing-session attach for profile "user" timed out after 30ms.',
  )
  // The client is closed only after the aborted attach has failed, which may be later than the
  // caller's own rejection, hence the polling.
  await expect.poll(ended).toBe(1)
  await expect(mcp.getChromeMcpSession(target)).rejects.toThrow('timed out')
  // A failed attach is forgotten, so the second call started a server of its own instead of
  // getting the old rejection.
  expect(servers).toHaveLength(2)
})

test('a failure says what to do only where the way to the browser is at fault', () => {
  const [tool, message] = ['list_pages', 'Could not connect to Chrome.']
  const atPort = { browserUrl: 'http://127.0.0.1:9222' }
  expect(describeChromeMcpFailure({ tool, message: 'No page found', target })).toBe('No page found')
  expect(describeChromeMcpFailure({ tool, message, target })).toContain('started with --remote-debugging-port')
  expect(describeChromeMcpFailure({ tool, message, target: atPort })).toContain(
    '(http://127.0.0.1:9222). Details: Could',
  )
})

const page = (id: number, url: string) => ({ id, url, title: '', selected: false })

test.each([
  ['the same tab', [page(1, 'other'), page(2, 'x')], 1],
  ['the only one that shows the page', [page(2, 'new'), page(3, 'x')], 2],
  ['the old name, where several could be it', [page(2, 'new'), page(3, 'new')], 1],
  ['the only tab that is left', [page(3, 'x')], 3],
])('after a navigation the page is in %s', async (_, tabs, expected) => {
  // The old tab is 1 and the address sought is "new". A tab that still has the old id wins
  // whatever it shows; in the third case two tabs match, so 1 is returned although no tab has it
  // any more.
  const about = { oldTargetId: 1, navigatedUrl: 'new', listTabs: async () => tabs, retryDelayMs: 1 }
  expect(await resolveTargetAfterNavigation(about)).toBe(expected)
})

test.each([
  ['rests', ['a', 'a'], ['a']],
  ['is led on once', ['a', 'b', 'b'], ['a', 'b']],
  ['never rests', ['a', 'b', 'c'], ['a', 'b', 'c'], 'Unable to verify stable post-interaction navigation'],
])('a page that %s after a click is looked at, and its new tabs', async (_, urls, seen, failure?: string) => {
  // Each look takes the next address. Two equal ones in a row mean rest: "a", "b", "b" needs a
  // third look, while "a", "b", "c" is still moving at the third and fails.
  const addresses = [...urls]
  const checked = new Set<string>()
  const call = async () => ({ structured: { pages: [page(1, addresses.shift() ?? 'end'), page(2, 'popup')] } })
  const check = async (_id: number, url: string) => void checked.add(url)
  // Tab 2 is missing from before, so it counts as new and its address is checked as well.
  const done = verifyStableNavigation(call, { pageId: 1, before: new Set([1]), check })
  if (failure) await expect(done).rejects.toThrow(failure)
  else await done
  // A set keeps the order of first insertion, so this also shows that the popup is checked last,
  // even where the page never rests.
  expect([...checked]).toEqual([...seen, 'popup'])
})

test('a tab without an address opens without a navigation', async () => {
  const asked: string[] = []
  const call = async (tool: string) => {
    asked.push(tool)
    return { structured: { pages: [page(1, 'a'), { ...page(2, 'about:blank'), selected: true }, page(3, 'b')] } }
  }
  // The address is a mere blank, which counts as none. Of the three tabs listed, the selected one
  // is taken as the new one.
  expect(await openChromeMcpTab(call, ' ', { mayGo: async () => {} })).toEqual({ id: 2, url: 'about:blank' })
  expect(asked).toEqual(['new_page'])
})
