import type { GhostSetupView } from '@marnu/maker-shared/channels'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostSetupItem } from '@marnu/maker-shared/ghosts/setup'
import type { InteractionDecision, PluginSetupRequest } from '@marnu/maker-shared/interactions'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { createAccounts } from '../../accounts'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import { createGhostLogins } from '../logins'
import { ghostWith, openSlots } from '../network/web.testing'
import type { InstalledGhost } from '../types'
import { createGhostSetup } from '.'
import { evaluateGhostSetupAssessment, type GhostSetupProbes, ghostSetupStatus } from './assessment'

/**
 * One key that the user types; its hint and url come back as description and link of the form.
 */
const network: GhostManifest['network'] = {
  hosts: ['service.test'],
  secrets: [{ key: 'token', label: 'Token', hint: 'From your profile', url: 'https://service.test/keys' }],
}
/**
 * Carries a client id of its own, so a sign-in is all that it lacks.
 */
const login = {
  key: 'login',
  label: 'Login',
  source: 'oauth',
  oauth: { authorizeUrl: '', tokenUrl: '', clientId: 'a' },
}
/**
 * Builds one requirement that any of the keys can meet: wants('token', 'login') is a single group
 * with two items.
 */
const wants = (...keys: string[]) => ({ anyOf: keys.map((key) => ({ kind: 'secret', key, label: key }) as const) })

describe('what a plug-in needs', () => {
  // The baseline that each case overrides in part. The login has run out instead of never having
  // existed, which is why it shows as "expired" and not as "missing".
  const nothing: GhostSetupProbes = {
    secretSaved: () => false,
    oauthStatus: () => ({ clientConfigured: true, connected: 0, expired: 1 }),
    connectionCount: () => 0,
    kvValue: () => '',
  }
  const assess = (manifest: Partial<GhostManifest>, probes: Partial<GhostSetupProbes> = {}, strict = true) =>
    evaluateGhostSetupAssessment(ghostWith(manifest).manifest, { ...nothing, ...probes }, { revision: 3, strict })
  const stated = (items: readonly GhostSetupItem[]) => items.map(({ ref, state }) => `${ref} ${state}`)

  // Each case holds a manifest, the probes that differ, the expected state, and the items expected
  // in each group. In the case of two things, the saved token meets the first group but not the
  // second, which wants the login alone, so the whole stays "required". A key from gh-cli yields
  // no group at all, even though the probes report nothing saved.
  const cases: Record<string, [Partial<GhostManifest>, Partial<GhostSetupProbes>, string, string[][]]> = {
    nothing: [{}, {}, 'ready', []],
    'a key': [{ network }, {}, 'required', [['secret:token missing']]],
    'a key that is there': [{ network }, { secretSaved: () => true }, 'ready', [['secret:token satisfied']]],
    'only what comes by itself': [
      { network: { hosts: [], secrets: [{ key: 'gh', label: 'GitHub', source: 'gh-cli' }] } },
      {},
      'ready',
      [],
    ],
    'one of two things, and one of them anyway': [
      {
        network: { hosts: [], secrets: [...(network.secrets ?? []), login] },
        setup: { requires: [wants('token', 'login'), wants('login')] },
      },
      { secretSaved: () => true },
      'required',
      [['secret:token satisfied', 'secret:login expired'], ['secret:login expired']],
    ],
    'a setting of its own': [
      { setup: { requires: [{ anyOf: [{ kind: 'kv', key: 'region', label: 'Region' }] }] } },
      { kvValue: () => 'eu' },
      'ready',
      [['kv:region satisfied']],
    ],
  }
  test.each(Object.keys(cases))('%s', async (name) => {
    // The fallback is there for the type checker, as an index may give undefined; its empty state
    // would fail the comparison.
    const [manifest, probes, state, groups] = cases[name] ?? [{}, {}, '', []]
    const assessment = await assess(manifest, probes)
    expect([assessment.state, assessment.groups.map(({ items }) => stated(items))]).toEqual([state, groups])
    // Ids follow the position in the manifest, from 1: two groups are "manifest:1" and
    // "manifest:2".
    expect(assessment.groups.map(({ id }) => id)).toEqual(groups.map((_, index) => `manifest:${index + 1}`))
  })

  test('a login that has run out is listed once, and a store that can not be read is never "missing"', async () => {
    // Both groups want the same login, yet it may appear only once among those to renew, and an
    // expired login must not count as a missing group.
    const twice = { network: { hosts: [], secrets: [login] }, setup: { requires: [wants('login'), wants('login')] } }
    const { ready, missingGroups, reauth } = ghostSetupStatus(await assess(twice))
    expect([ready, missingGroups, reauth.map(({ ref }) => ref)]).toEqual([false, [], ['secret:login']])
    // The same failure twice: strictly it has to reach the caller, leniently it ends as
    // "required".
    const locked = () => Promise.reject(new Error('the key store is locked'))
    await expect(assess({ network }, { secretSaved: locked })).rejects.toThrow('locked')
    expect((await assess({ network }, { secretSaved: locked }, false)).state).toBe('required')
  })
})

function open(installed = ghostWith({ network })) {
  const userDataDir = makeUserData()
  const accounts = createAccounts({ userDataDir, encryption: makeEncryption() })
  accounts.commitVolatileAppSession('local')
  // Pushes go nowhere; the tests read through the served handlers instead of waiting for an event.
  const captureOwner = () => ({ db: {} as never, isCurrent: () => true, push: () => {} })
  const logins = createGhostLogins({
    ...{ secrets: accounts.secrets, captureOwner, ownerDir: userDataDir, slots: openSlots().slots },
    ...{ ask: () => Promise.reject(new Error('nobody is there')), openPage: async () => {} },
    ...{ readGithubToken: async () => null, readLoginEmail: () => null },
  })
  // Replaced by change(). The stubs below read the variable at each call, so they see the new
  // list.
  let ghosts = [installed]
  // Does nothing until createGhostSetup subscribes, which it does while being created.
  let tellChange = (_: readonly InstalledGhost[]) => {}
  let values = {}
  let tellValues = (_: string) => {}
  const asked: PluginSetupRequest[] = []
  // By request id, the function that ends a question. The tests call it to play the user, and
  // dismiss uses the same one.
  const settle = new Map<string, (decision: InteractionDecision) => void>()
  // biome-ignore lint/suspicious/noExplicitAny: what a page gets
  let served: any
  const setup = createGhostSetup({
    ghosts: {
      list: () => ghosts,
      find: (key) => ghosts.find((one) => one.key === key),
      onChanged(listener) {
        tellChange = listener
        return () => {}
      },
    },
    ...{ logins, captureOwner, readValues: () => values, hostGroups: () => [] },
    onValuesChanged(listener) {
      tellValues = listener
      return () => {}
    },
    questions: {
      ask(_sessionId, request) {
        asked.push(request as PluginSetupRequest)
        // Stays pending until the user or the set-up ends it, as a real question would.
        return new Promise((resolve) => settle.set(request.requestId, resolve))
      },
      // A withdrawn question resolves as a refusal too. So ensure can't go by the decision and has
      // to assess again, which these tests thereby cover.
      dismiss: (_sessionId, requestId, reason) =>
        settle.get(requestId)?.({ kind: 'plugin_setup', behavior: 'deny', reason }),
    },
    router: {
      serve(_channels, handlers) {
        served = handlers
        return () => {}
      },
    },
  })
  onTestFinished(() => {
    // Before the logins, on which the set-up still listens; this also lets go of calls that wait.
    setup.dispose()
    logins.dispose()
  })
  const read = (requestId?: string): Promise<GhostSetupView> => served.ghostSetup.read({}, installed.key, requestId)
  return {
    ...{ setup, logins, asked, settle, read, accounts },
    /** What the user does with the first form. */
    async type(value: string, { assessment }: GhostSetupView) {
      // The revision is taken from the view that is passed in, so a test can hand over an old view
      // to act as an outdated page.
      const actionId = assessment.groups[0]?.items[0]?.actions[0]?.id
      const command = { ghostKey: installed.key, actionId, expectedRevision: assessment.revision }
      return served.ghostSetup.submit({}, command, { value })
    },
    change(next: readonly InstalledGhost[]) {
      // The list is replaced before the listener runs, because the set-up looks the plug-in up
      // again while it handles the change.
      ghosts = [...next]
      tellChange(next)
    },
    keep(next: object) {
      // Stored first for the same reason: the listener leads to a new read of the settings.
      values = next
      tellValues(installed.key)
    },
    // The signal is never aborted unless the test brings its own through the second argument.
    ensure: (sessionId: string | undefined, more = {}) =>
      setup.ensure(installed, { sessionId, signal: new AbortController().signal, ...more }),
  }
}

test('a plug-in that lacks a key asks once for all calls, and they go on when the user has typed it', async () => {
  const { ensure, asked, read, type, logins, accounts } = open()
  // Three calls in two conversations: both of s1 share a question and s2 gets its own, which makes
  // two requests.
  const calls = [ensure('s1'), ensure('s1'), ensure('s2')]
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  expect(asked[0]).toEqual({
    kind: 'plugin_setup',
    requestId: expect.any(String),
    ghostKey: '_root__probe',
    ghostName: 'Probe',
  })
  const view = await read(asked[0]?.requestId)
  expect(view.assessment.groups[0]?.items).toMatchObject([
    { label: 'Token', description: 'From your profile', link: 'https://service.test/keys' },
  ])
  // The blanks around the text must be gone in the store, as the check two lines on shows.
  expect(await type('  geheim-1234567890 ', view)).toEqual({ ok: true })
  // One submit lets all three go on, since the key belongs to the plug-in and not to a
  // conversation.
  expect(await Promise.all(calls)).toEqual([{ ok: true }, { ok: true }, { ok: true }])
  expect(accounts.secrets.readGhostSecretStrict('_root__probe', 'token')).toBe('geheim-1234567890')
  const after = await read()
  expect(JSON.stringify(after)).not.toContain('geheim')
  // Of the typed key only the last four characters come back to the page.
  expect(after.items[0]?.kept).toEqual([{ name: '7890', isUsual: true, isExpired: false }])
  expect(await ensure('s1')).toEqual({ ok: true })
  // Still two requests: the call just before found the key and asked nobody.
  expect([asked.length, logins.hasTyped('_root__probe', 'token')]).toEqual([2, true])
})

test('who would rather not, or is not there, lets the agent know what is missing', async () => {
  const { ensure, asked, settle } = open()
  const refused = {
    ok: false,
    errorCode: 'GHOST_SETUP_REQUIRED',
    message: expect.stringContaining('Probe needs Token'),
  }
  // Without a conversation no question is put; the count of one after the next call confirms it.
  expect(await ensure(undefined)).toEqual(refused)
  const call = ensure('s1')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  settle.get(asked[0]?.requestId ?? '')?.({ kind: 'plugin_setup', behavior: 'deny' })
  // After the refusal the plug-in is assessed again, and the token is still missing.
  expect(await call).toEqual(refused)
  const stop = new AbortController()
  const stopped = ensure('s1', { signal: stop.signal })
  // The refused question is closed, so the same conversation gets a new one, the second in the
  // list.
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  stop.abort(new Error('the turn was stopped'))
  // A stopped turn rejects with the reason of the signal; it must not pass for a refusal by the
  // user.
  await expect(stopped).rejects.toThrow('the turn was stopped')
})

test('what was typed for another version of the plug-in is not stored, and its removal ends the question', async () => {
  const { ensure, asked, read, type, change, logins } = open()
  const call = ensure('s1')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  const view = await read()
  // Another revision of the plug-in alters its fingerprint and raises the set-up's own count, so
  // the view read before no longer matches.
  change([{ ...ghostWith({ network }), revision: '2' }])
  await expect(type('geheim', view)).rejects.toThrow('changed meanwhile')
  // With a fresh view the revision fits, and the blank text is what fails.
  await expect(type(' ', await read())).rejects.toThrow('must not be empty')
  expect(logins.hasTyped('_root__probe', 'token')).toBe(false)
  change([])
  // With the plug-in gone nothing can be assessed again, so the call ends with what was missing
  // when it began.
  expect(await call).toMatchObject({ ok: false })
})

test('a call goes on once the user has chosen something on the page of the plug-in', async () => {
  // The listener for settings reacts only to plug-ins that require a kv entry, so the manifest has
  // to name one.
  const setup = { requires: [{ anyOf: [{ kind: 'kv', key: 'region', label: 'Region' } as const] }] }
  const { ensure, keep, asked } = open(ghostWith({ setup, settingsHtml: 'settings.html' }))
  const call = ensure('s')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  // Nothing is submitted here: the change of the settings alone has to end the question.
  keep({ region: 'eu' })
  expect(await call).toEqual({ ok: true })
})

test('a working plug-in can be given everything anew', async () => {
  const { ensure, asked, read, type, logins } = open()
  // Saved first, so that the plug-in is ready; on the default occasion the call would return
  // without a question.
  logins.saveSecret('_root__probe', 'token', 'old')
  const call = ensure('s1', { occasion: 'anew' })
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  const view = await read(asked[0]?.requestId)
  // The key is there, but the view of this question shows it as "expired" so that it is asked for
  // again.
  expect(view.assessment.groups[0]?.items[0]).toMatchObject({ ref: 'secret:token', state: 'expired' })
  // Saving isn't enough to end this question; the submit also notes the action as used, and then
  // nothing is left to ask.
  await type('new', view)
  expect(await call).toEqual({ ok: true })
})
