/*
 * Checks how copied rows are rewritten for a fork, on plain values without a database.
 */
import { describe, expect, test } from 'vitest'
import { remapCopiedAgentMeta, sanitizeForkedMessageContent } from './forkedRows'

const anchor = (sdkSessionId: string, kind = 'turn') => ({ agentKind: 'codex', kind, id: 't1', sdkSessionId })

/**
 * `u1` and `native` have images, `tool` stays without one, and `old` marks a row whose transcript
 * parent lies in `parentUuid`.
 */
const ids = {
  uuids: new Map([['u1', 'v1']]),
  legacyTranscriptParents: new Set(['old']),
  keptParents: new Set(['tool']),
  agentSessions: new Map([['native', 'copy']]),
}

// In the third case `old` has no image and is dropped, while its parent `u1` moves over and
// becomes `v1`. The last case lacks `turnCompleted`, so its anchor keeps the parent's session.
test.each<[object, object]>([
  [
    { uuid: 'u1', parentUuid: 'tool', transcriptParentUuid: 'u1', x: 1 },
    { x: 1, uuid: 'v1', parentUuid: 'tool', transcriptParentUuid: 'v1' },
  ],
  [{ uuid: 'u2', parentUuid: 'u3', transcriptParentUuid: 'u4' }, {}],
  [{ uuid: 'old', parentUuid: 'u1' }, { transcriptParentUuid: 'v1' }],
  [
    { turnCompleted: true, nativeForkAnchor: anchor('native') },
    { turnCompleted: true, nativeForkAnchor: anchor('copy') },
  ],
  [{ nativeForkAnchor: anchor('native') }, { nativeForkAnchor: anchor('native') }],
])('copied metadata %j becomes %j', (meta, copied) => {
  // Compared after parsing, since fields that are undefined disappear only in the JSON.
  expect(JSON.parse(remapCopiedAgentMeta(JSON.stringify(meta), ids) ?? '')).toEqual(copied)
})

// `null` as text is valid JSON but no record, so it comes back unchanged too.
test.each([null, '', 'null', '{broken'])('metadata %j is copied as it is', (text) => {
  expect(remapCopiedAgentMeta(text, ids)).toBe(text)
})

describe('the boundary of an agent switch', () => {
  const row = {
    role: 'agent_switch',
    client_id: 'b',
    content: '{"fromSdkSessionId":"n","consumed":true,"handoff":"h"}',
  }

  // The two options act independently, and a reset needs the client id of this very row.
  test.each([
    [{ detachAgentSwitchSessions: true }, { fromSdkSessionId: null, consumed: true, handoff: 'h' }],
    [{ resetHandoffBoundaryClientId: 'b' }, { fromSdkSessionId: 'n', consumed: false, handoff: 'h' }],
    [{ resetHandoffBoundaryClientId: 'other' }, { fromSdkSessionId: 'n', consumed: true, handoff: 'h' }],
  ])('%j', (options, content) => expect(JSON.parse(sanitizeForkedMessageContent(row, options))).toEqual(content))

  test('other rows keep their content', () => {
    const user = { ...row, role: 'user' }
    expect(sanitizeForkedMessageContent(user, { detachAgentSwitchSessions: true })).toBe(row.content)
  })
})
