import { expect, test } from 'vitest'
import { encodePersistedUserContent, readPersistedUserContent } from '../persistedUserContent'
import type { AgentInputReference } from '../userContent'
import {
  describeAgentInputReference,
  projectAgentFacingText,
  projectLiteralUserText,
  projectPersistedAgentFacingUserText,
  readBotHostSnapshot,
} from './agentReferences'
import {
  parseBrowserTabReferenceHref,
  parseDesktopWindowReferenceHref,
  parsePluginHref,
  parsePluginResourceReferenceHref,
  parseSessionHref,
} from './hrefs'
import { describeMessageSourceSender, messageSourceSenderFromMeta } from './messageSource'

test('links name exactly what they should, and everything else names nothing', () => {
  const cases = [
    [
      parsePluginResourceReferenceHref,
      'plugin-resource/notes/open/a%2Fb',
      { ghostId: 'notes', tool: 'open', resourceId: 'a/b' },
    ],
    [parsePluginResourceReferenceHref, 'plugin-resource/notes/open/a/b', null],
    [parsePluginResourceReferenceHref, 'plugin-resource/Notes/open/a', null],
    [parsePluginResourceReferenceHref, `plugin-resource/${'a'.repeat(33)}/open/a`, null],
    [parsePluginResourceReferenceHref, 'plugin-resource/notes/1open/a', null],
    [parsePluginResourceReferenceHref, 'plugin-resource/notes/open/a%E2%80%A8b', null],
    [parsePluginHref, 'plugin/_ns__acme__notes', '_ns__acme__notes'],
    [parsePluginHref, 'plugin/_ns__acme__..%2Fnotes', null],
    [
      parseBrowserTabReferenceHref,
      'browser-tab/t1?x=1&url=https%3A%2F%2Fa.test%2F%3Fq#top',
      { tabId: 't1', url: 'https://a.test/?q' },
    ],
    [parseBrowserTabReferenceHref, 'browser-tab/?url=https%3A%2F%2Fa.test', null],
    [parseBrowserTabReferenceHref, 'browser-tab/t1?url=file%3A%2F%2F%2Fetc%2Fpasswd', null],
    [
      parseDesktopWindowReferenceHref,
      'desktop-window/7/0?app=Text%20Edit',
      { pid: 7, windowId: 0, appName: 'Text Edit' },
    ],
    [parseDesktopWindowReferenceHref, 'desktop-window/0/1?app=A', null],
    [parseDesktopWindowReferenceHref, 'desktop-window/7/-1?app=A', null],
    [parseDesktopWindowReferenceHref, 'desktop-window/7/1/2?app=A', null],
    [parseDesktopWindowReferenceHref, 'desktop-window/7/1', null],
    [parseSessionHref, 'session/s%201/?device=d&message=m1&message=m2', { sessionId: 's 1', messageClientId: 'm1' }],
    [parseSessionHref, 'session/s1?message=&message=m2', { sessionId: 's1', messageClientId: null }],
    [parseSessionHref, 'session/%', null],
    [parseSessionHref, 'browser-tab/t1', null],
  ] as const
  for (const [parse, link, target] of cases) {
    expect([link, parse(`marnu://${link}`), parse(`tovra-maker://${link}`)]).toEqual([link, target, target])
    expect(parse(`other://${link}`)).toBeNull()
  }
})

const text = 'Compare @parser with @tab, please'
const task = { kind: 'session', sessionId: 's1', title: 'Fix the\n"parser"', start: 8, end: 15 } as const
const tab = { kind: 'browser-tab', tabId: 't1', url: 'https://a.test', start: 21, end: 25 } as const

test('the agent reads what a message refers to; titles and previews hold only the words of the user', () => {
  const unsound = [
    { ...task, start: 9, end: 16 },
    { ...tab, url: 'file:///etc', start: 16, end: 20 },
    { ...tab, end: 99 },
    { ...task, kind: 'other', start: 16, end: 20 },
    null,
  ]
  const written = { text, agentReferences: [task, ...unsound, tab] }
  const projected =
    'Compare [task "Fix the \'parser\'" (session_id: s1)] with [browser tab "https://a.test" (tab_id: t1, url: https://a.test)], please'
  expect(projectAgentFacingText(written)).toBe(projected)
  expect(projectPersistedAgentFacingUserText(JSON.stringify(written))).toBe(projected)
  expect(projectLiteralUserText(written)).toBe('Compare  with , please')
  expect(projectLiteralUserText({ text: ' @tab ', agentReferences: [{ ...tab, start: 1, end: 5 }] })).toBe('')
  for (const other of ['plain text', '', '[1]', '{"text":1}', 'null']) {
    expect([other, projectPersistedAgentFacingUserText(other)]).toEqual([other, null])
  }
  expect(describeAgentInputReference({ ...tab, title: '' })).toBeNull()
  expect(describeAgentInputReference({ kind: 'session', sessionId: 's1', start: 0, end: 1 })).toBeNull()
})

test('a message that is taken back still refers to what it did', () => {
  const hostSnapshot = { availability: 'ready', activity: 'idle', activeDelegations: 0 } as const
  const bot: AgentInputReference = { kind: 'bot', botId: 'b1', name: 'Ann', start: 0, end: 7 }
  const sessionReferences = [{ sessionId: 's1', range: 'recent', messageCount: 3, truncated: false }] as const
  const slashCommandRanges = [{ start: 0, end: 7 }]
  const more = { sessionReferences, slashCommandRanges, quotesEncoded: true }
  const stored = encodePersistedUserContent({ text, agentReferences: [{ ...bot, hostSnapshot }, tab], ...more })
  expect(readPersistedUserContent(stored)).toMatchObject({ text, agentReferences: [bot, tab], ...more })
  expect(stored).not.toContain('hostSnapshot')
  expect(projectAgentFacingText({ text: 'Ann, hi', agentReferences: [{ ...bot, end: 3, hostSnapshot }] })).toBe(
    '[bot "Ann" (bot_id: b1, availability: ready, activity: idle, active_delegations: 0)], hi',
  )
  const unsound = [{ activeDelegations: 10_001 }, { activeDelegations: 1.5 }, { availability: 'asleep' }]
  for (const wrong of unsound) expect(readBotHostSnapshot({ ...hostSnapshot, ...wrong })).toBeNull()
  expect(readBotHostSnapshot({ ...hostSnapshot, reason: ` ${'x'.repeat(300)}` })?.reason).toHaveLength(240)
})

test('a message says who sent it', () => {
  const origin = { kind: 'session', senderSessionId: 's1', senderSessionTitle: 'Release' }
  const cases = [
    [{ sourcePlugin: { pluginId: 'p1', name: 'Notes' }, origin }, '由插件 “Notes” (plugin_id: p1) 发送'],
    [{ origin }, '由任务 “Release” (session_id: s1) 发送'],
    [{ origin: { kind: 'session' } }, '由其他任务发送'],
    [
      { origin: { ...origin, senderBotId: 'b1', senderBotName: 'Ann' }, sourceGroup: { groupId: 'g1', name: 'Team' } },
      '由伙伴 “Ann” (bot_id: b1) 从群聊 “Team” (group_id: g1) 通过任务 (session_id: s1) 发送',
    ],
    [
      { sharedTaskAuthor: { memberId: 'm1', displayName: 'Bob\n” (admin)' } },
      '由共享任务成员 “Bob (admin)” (member_id: m1) 发送',
    ],
  ] as const
  for (const [meta, line] of cases) {
    const sender = messageSourceSenderFromMeta(meta)
    expect(sender && describeMessageSourceSender(sender)).toBe(line)
  }
  expect(messageSourceSenderFromMeta({ origin: { kind: 'desktop' } })).toBeUndefined()
})
