/*
 * Checks the message readers, the lane keys and the link validators with tables of cases. Messages
 * are serialized and sent through the whole reader, so the lookup by type and the payload check
 * are tested together. Many rows spread a shared valid payload and change one part of it, which
 * ties the expected failure to that change. Failure texts of messages are compared word for word,
 * so rewording a rule means changing its row here.
 */
import { expect, test } from 'vitest'
import { groupLaneOf } from './lanes'
import {
  parseTelegramConnectUrl,
  validateSlackExternalUrl,
  validateTelegramExternalUrl,
  validateXExternalUrl,
} from './links'
import { readDesktopMessage, readRelayMessage } from './messages'

/**
 * Valid as it stands: with a null `sessionId` the workspace must be filled, which the row with the
 * empty workspace shows.
 */
const task = { requestId: 'r', externalKey: 'k', workspace: 'site', sessionId: null, prompt: 'Hi' }
/**
 * A queued answer needs a session, a null reason and a whole place in the queue; 0 is allowed.
 */
const ack = { requestId: 'r', result: 'queued', reason: null, sessionId: 's', queuePosition: 0 }
/**
 * Selects by `bindingId` alone. Adding a `scopeId` selects by both and is refused.
 */
const selector = { requestId: 'r', provider: 'x', bindingId: 'b', scopeId: null, workspace: 'site' }
/**
 * Not valid alone, because it changes nothing; the last row of the desktop table adds a
 * `groupActivation` to make it pass.
 */
const behavior = { requestId: 'r', provider: 'telegram', bindingId: 'b' }
const team = { teamId: 'T', teamName: null, slackUserId: 'U', slackUserName: null }

// The third column is the exact failure, or undefined for a message that must be accepted. The row
// 'toString' guards against finding inherited names in the check table.
test.each<[string, object, string | undefined]>([
  ['task.dispatch', task, undefined],
  ['task.dispatch', { ...task, workspace: '' }, 'task.dispatch.workspace is required when sessionId is null'],
  ['task.dispatch', { ...task, sessionId: '' }, 'task.dispatch.sessionId must be a non-empty string when present'],
  ['task.dispatch', { ...task, options: { model: 3 } }, 'task.dispatch.options.model must be a string or null'],
  [
    'task.dispatch',
    { ...task, attachments: [{ mimeType: 'a/b', dataBase64: 'AA==' }] },
    'task.dispatch.attachments[0].name must be a string or null',
  ],
  ['task.dispatch', { ...task, attachments: [{ name: null, mimeType: 'a/b', dataBase64: 'AA==' }] }, undefined],
  [
    'task.dispatch',
    { ...task, source: { threadContext: [null] } },
    'task.dispatch.source.threadContext[0] must be an object',
  ],
  [
    'bind.state',
    { bindings: [], communications: [{ ...team, teamId: '' }] },
    'bind.state.communications[0].teamId must be a non-empty string',
  ],
  ['bind.state', { bindings: [team], communications: [team] }, 'bind.state.communications.enabled must be boolean'],
  ['prefs.state', { replyTo: null, bound: false, prefs: [] }, undefined],
  ['toString', {}, 'unknown type'],
])('from the relay: %s %j', (type, payload, failure) => {
  const read = readRelayMessage(JSON.stringify({ type, payload }))
  // Only a broken message has the key `failure`, so a readable one yields undefined here.
  expect('failure' in read ? read.failure : undefined).toBe(failure)
})

// The rejected row keeps the session 's' and the place 0 of `ack`, both wrong for a rejection. It
// expects the session to be named, which also fixes the order of the checks.
test.each<[string, object, string | undefined]>([
  ['task.ack', ack, undefined],
  ['task.ack', { ...ack, queuePosition: 1.5 }, 'task.ack.queuePosition must be a non-negative integer when queued'],
  ['task.ack', { ...ack, result: 'rejected', reason: 'busy' }, 'task.ack.sessionId must be null when rejected'],
  ['bind.revoke', {}, undefined],
  ['bind.revoke', { team: 'T' }, 'bind.revoke.team is not a known field'],
  ['provider.prefs.set', selector, undefined],
  [
    'provider.prefs.set',
    { ...selector, scopeId: 's' },
    'provider.prefs.set must select exactly one of bindingId or scopeId',
  ],
  [
    'provider.prefs.set',
    { ...selector, workspace: '/home' },
    'provider.prefs.set.workspace must not be an absolute path',
  ],
  [
    'provider.behavior.set',
    behavior,
    'provider.behavior.set must include at least one behavior field or a groupActivation patch',
  ],
  ['provider.behavior.set', { ...behavior, groupActivation: { chatId: '-100', value: null } }, undefined],
])('from a desktop: %s %j', (type, payload, failure) => {
  const read = readDesktopMessage(JSON.stringify({ type, payload }))
  expect('failure' in read ? read.failure : undefined).toBe(failure)
})

// A trailing 'g3' leaves the lane unchanged, and a group without a topic has an empty `threadId`.
// Keys that lack a part, and direct chats, give null.
test.each([
  ['telegram:group:S:-100:P', { chatId: '-100', threadId: '', principalId: 'P' }],
  ['telegram:group:S:-100:P:g3', { chatId: '-100', threadId: '', principalId: 'P' }],
  ['telegram:topic:S:-100:7:P', { chatId: '-100', threadId: '7', principalId: 'P' }],
  ['telegram:group:S:-100', null],
  ['telegram:topic:S:-100:P', null],
  ['telegram:dm:S:42:P', null],
])('the lane of %s', (key, lane) => expect(groupLaneOf(key)).toEqual(lane))

/**
 * A complete parameter set for the authorize page of X. One row appends a second `state` to show
 * that a repeated parameter is refused.
 */
const authorize = new URLSearchParams({
  ...{ response_type: 'code', client_id: 'c', redirect_uri: 'https://relay.example/x', scope: 's', state: 't' },
  ...{ code_challenge: 'h', code_challenge_method: 'S256' },
})

// A string in the last column is the link that must be returned, unchanged in these rows; a
// pattern means that the validator must throw with a matching message. The host row shows that a
// name merely beginning with 't.me' does not count.
test.each<[(text: string) => unknown, string, string | RegExp]>([
  [validateTelegramExternalUrl, 'https://t.me/marnu_bot', 'https://t.me/marnu_bot'],
  [validateTelegramExternalUrl, 'https://t.me/marnu_bot?startgroup=true', 'https://t.me/marnu_bot?startgroup=true'],
  [validateTelegramExternalUrl, 'https://t.me/marnu_bot?start=a-1', 'https://t.me/marnu_bot?start=a-1'],
  [validateTelegramExternalUrl, 'https://t.me.evil.example/marnu_bot', /host must be exactly t\.me/],
  [validateTelegramExternalUrl, 'https://t.me:443/marnu_bot', /must not include credentials or a port/],
  [parseTelegramConnectUrl, 'https://t.me/marnu_bot?start=a&x=1', /must contain only the start parameter/],
  [parseTelegramConnectUrl, 'https://t.me/marnu_bot?start=a#b', /must not include a fragment/],
  [validateXExternalUrl, 'https://x.com/marnu', 'https://x.com/marnu'],
  [validateXExternalUrl, 'https://x.com/marnu?a=1', /must not include a query/],
  [validateXExternalUrl, 'https://x.com/%6darnu', /must not be encoded/],
  [
    validateXExternalUrl,
    `https://x.com/i/oauth2/authorize?${authorize}`,
    `https://x.com/i/oauth2/authorize?${authorize}`,
  ],
  [validateXExternalUrl, `https://x.com/i/oauth2/authorize?${authorize}&state=u`, /repeats parameter: state/],
  [validateSlackExternalUrl, 'https://slack.com/oauth/v2/authorize?a=b', 'https://slack.com/oauth/v2/authorize?a=b'],
  [validateSlackExternalUrl, 'https://notslack.com/', /page of Slack/],
])('%o of %s', (check, link, expected) => {
  if (typeof expected === 'string') expect(check(link)).toBe(expected)
  else expect(() => check(link)).toThrow(expected)
})
