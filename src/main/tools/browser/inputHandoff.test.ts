/*
 * Plays the hand-off through with a fake browser runtime and a fake question store, then tests its
 * two page checks by themselves. The fake browser shows the sign-in page until the question is
 * put, and whatever the scene names from then on. So the watch loop sees the page change only
 * while the question is open, and ends it through `dismiss`.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, test } from 'vitest'
import type { BrowserRuntimeRequest, BrowserRuntimeResult } from '../../browser/types'
import { createInputHandoff, detectLoginWall, hasMovedOn } from './inputHandoff'

const SIGN_IN = { url: 'https://a.test/in?for=ada', document: 1, password: true, code: false }

type Page = Readonly<Record<string, unknown>>

/** `after`: what the tab shows while the question is open; null once it is closed. */
async function ask({ after = SIGN_IN as Page | null, decision = {}, headless = false, kind = 'rsb-webview' }) {
  let request: InteractionRequest | undefined
  // Stays a function that does nothing where no question is put, as with a headless browser,
  // because `settle` is called there all the same.
  let settle = (_: InteractionDecision) => {}
  const asked: BrowserRuntimeRequest[] = []
  const call = async (wanted: BrowserRuntimeRequest): Promise<BrowserRuntimeResult> => {
    const { action } = wanted
    asked.push(wanted)
    if (action === 'status') return { ok: true, action, data: { headless } }
    if (action === 'tabs') return { ok: true, action, data: { tabs: after ? [{ targetId: 't' }] : [] } }
    // `request` doubles as the sign that the question is open: before it the first look finds the
    // sign-in page, afterwards the looks find `after`.
    const page = request ? after : SIGN_IN
    if (!page) return { ok: false, action, errorCode: 'BROWSER_RUNTIME_ACTION_FAILED', message: 'no such tab' }
    return { ok: true, action, data: page }
  }
  const questions = {
    ask: (_: string, wanted: InteractionRequest) => {
      request = wanted
      return new Promise<InteractionDecision>((resolve) => {
        settle = resolve
      })
    },
    // Once the promise is settled, a further call changes nothing, so the dismissal that follows a
    // user's answer does no harm here.
    dismiss: (_: string, __: string, reason: string) => settle({ kind: 'input_handoff', behavior: 'deny', reason }),
  }
  // With 2 ms between looks, the 30 ms below leave room for the two looks in a row that a moved
  // page needs.
  const handOver = createInputHandoff({ browser: async () => ({ call, kind: kind as never }), questions, lookMs: 2 })
  const caller = { agentKind: 'pi', workingDir: '/w', sessionId: 's' } as const
  const answer = handOver({ tab: 't', purpose: 'Your password' }, caller, new AbortController().signal)
  await wait(30)
  // Where the page itself ends the question, nobody answers it.
  if (after === SIGN_IN) settle({ kind: 'input_handoff', behavior: 'deny', ...decision })
  const { content } = await answer
  const count = asked.length
  // A loop that outlived the answer would add requests in this time and the count would grow.
  await wait(30)
  expect(asked, 'nobody looks any more').toHaveLength(count)
  return { request, asked, said: content.map((part) => ('text' in part ? part.text : '')).join() }
}

test.each([
  ['the user is done', { decision: { behavior: 'allow' } }, '"outcome":"done"'],
  ['the page has moved on', { after: { ...SIGN_IN, document: 2, password: false } }, '"outcome":"page_moved_on"'],
  ['the user would rather not', {}, 'PERMISSION_DENIED'],
  ['the tab was closed', { after: null }, 'TAB_CLOSED'],
])('the agent hears that %s', async (_, scene, said) => {
  const answer = await ask(scene)
  expect(answer.said).toContain(said)
  expect(answer.request).toMatchObject({ purpose: 'Your password', site: 'https://a.test', tabId: 't' })
  expect(answer.asked[0]).toEqual({ action: 'secretFields', targetId: 't', handOver: true })
})

// A headless browser gets no question, since nobody could type there.
test('the browser with a window of its own comes to the front, if it has one', async () => {
  const shown = await ask({ kind: 'external' })
  expect(shown.request).not.toHaveProperty('tabId')
  expect(shown.asked.map(({ action }) => action)).toContain('focus')
  const hidden = await ask({ kind: 'external', headless: true })
  expect(hidden.said).toContain('NO_WINDOW')
  expect(hidden.request).toBeUndefined()
})

// Each row is laid over `SIGN_IN`. It takes a new document or address and also the absence of both
// fields to be over. In the last row the password field is gone, but document and address are the
// same, so the user is still at it.
test.each([
  ['the same page', {}, false],
  ['the same question again', { document: 2 }, false],
  ['a code to type after the password', { document: 2, password: false, code: true }, false],
  ['another page', { document: 2, password: false }, true],
  ['another place of a page that never loads anew', { url: 'https://a.test/home', password: false }, true],
  ['a password that is shown', { password: false }, false],
])('%s', (_, now, isOver) => expect(hasMovedOn(SIGN_IN, { ...SIGN_IN, ...now })).toBe(isOver))

test('a page that asks for a password and a code names both', async () => {
  const data = { password: true, code: true }
  expect((await detectLoginWall(async ({ action }) => ({ ok: true, action, data }), 't'))?.fields).toEqual([
    ...['password', 'one-time-code'],
  ])
})
