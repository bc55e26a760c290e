/*
 * Tests the path of a manifest from raw object to permissions, update consent and translated
 * texts. Two fixtures carry it: a minimal manifest that each refusal case spoils in one respect,
 * and a full one that is varied to see which changes ask the user again. Both go through the real
 * validator, so a tightened rule there can fail tests here that are about something else.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import {
  diffGhostPermissionItems,
  evaluateGhostInstallConsent,
  listGhostPermissions,
} from '@marnu/maker-shared/ghosts/permissions'
import { readText } from '@marnu/maker-shared/texts'
import en from '@marnu/maker-shared/texts/en'
import { expect, test } from 'vitest'
import { findGhostLocale, localizeGhostManifest, validateGhostLocale } from './locales'
import { collectGhostSchemaLocaleShape } from './schemaTexts'
import { validateGhostManifest } from './validate'

/**
 * Just the required fields. It passes by itself, so a refusal below comes from the change laid
 * over it.
 */
const small = { schemaVersion: 3, id: 'notes', name: 'Notes', version: '1.0.0' }
const oauth = { authorizeUrl: 'https://login.example.org/auth', tokenUrl: 'https://login.example.org/token' }
const secret = { key: 'token', label: 'Token', source: 'oauth', oauth }
/**
 * The wildcard must cover the host of both `oauth` addresses, or the full manifest would be
 * refused.
 */
const network = { hosts: ['*.example.org'], secrets: [secret] }
/**
 * Some values serve later tests: the slash in `a/b` needs escaping in a JSON pointer, `token` is
 * both a secret and a setup requirement so that one label must reach both, and `zh-CN` stands
 * without a plain `zh`.
 */
const full = {
  ...{
    ...small,
    description: 'Keeps notes',
    command: 'notes',
    icon: 'icon.png',
    locales: { en: 'en.json', 'zh-CN': 'zh.json' },
  },
  ...{ mainView: { html: 'main.html' }, panel: { html: 'panel.html', position: 'tab' }, settingsHtml: 'settings.html' },
  marnu: { image: ['generate'], text: ['oneshot'] },
  agent: { tasks: true, errand: false, schedule: true, background: true },
  node: { entry: 'node/main.mjs', secretBindings: [{ key: 'db', label: 'Database' }] },
  tools: [{ name: 'find', description: 'Finds notes', parameters: { properties: { 'a/b': { description: 'What' } } } }],
  subscribe: { hooks: ['will-user-message', 'did-assistant-reply'], topics: ['session'] },
  ...{ card: { externalLinks: true }, network, preview: { hosts: ['localhost'] } },
  skill: { items: [{ dir: 'skills/notes', name: 'notes', description: 'How to take notes' }] },
  setup: { requires: [{ anyOf: [{ kind: 'secret', key: 'token', label: 'Token' }] }] },
  ...{ notify: true, badge: true, confirm: true, fs: true, library: true, workspace: true },
}

/**
 * Throws the validator's reason, so a fixture that no longer passes tells why.
 */
function read(value: object): GhostManifest {
  const checked = validateGhostManifest(value)
  if (!checked.ok) throw new Error(checked.reason)
  return checked.manifest
}

test('a manifest with everything is read, and each thing that it may do has a text', () => {
  const permissions = listGhostPermissions(read(full))
  expect(permissions[0]?.key).toBe('node')
  // The key goes to `expect` as its message; a missing text is then reported with the permission
  // it belongs to.
  for (const { key, labelKey, detailKey } of permissions) {
    expect(readText(en, `settings.ghosts.perm.${labelKey}`), key).toBeTruthy()
    if (detailKey) expect(readText(en, `settings.ghosts.perm.${detailKey}`), key).toBeTruthy()
  }
  // A set drops repeated keys, so equal sizes mean that no two permissions share one.
  expect(new Set(permissions.map(({ key }) => key)).size).toBe(permissions.length)
})

/**
 * Each row is a change to the minimal manifest and a pattern for the reason; a leading `^` also
 * pins the place it names. The nested parameters have 70 levels where 64 are allowed. `setup`
 * fails because the minimal manifest declares no `token`. The address with `:443` is a case of its
 * own: `URL` drops a default port, so only a look at the raw text can find it.
 */
const refused: readonly (readonly [object, RegExp])[] = [
  [{ id: 'Notes' }, /^id: /],
  [{ schemaVersion: 2 }, /^schemaVersion: /],
  [{ version: '1.0' }, /^version: /],
  [{ icon: '../icon.png' }, /^icon: /],
  [{ icon: '.hidden/icon.png' }, /^icon: /],
  [{ panel: { html: 'panel.js' } }, /^panel.html: /],
  [{ superpowers: true }, /superpowers/],
  [{ tools: [full.tools[0], full.tools[0]] }, /two tools/],
  [{ tools: [{ ...full.tools[0], parameters: JSON.parse(`${'{"a":'.repeat(70)}1${'}'.repeat(70)}`) }] }, /deeply/],
  [{ setup: full.setup }, /^setup: /],
  [{ network: { hosts: ['https://example.org'] } }, /^network.hosts.0: /],
  [{ network: { ...network, hosts: ['example.net'] } }, /authorizeUrl 的域名 "login.example.org" 必须命中/],
  ...(
    [
      ['', /authorizeUrl 必须是/],
      ['login', /authorizeUrl 不是合法的绝对地址/],
      ['http://login.example.org/', /仅支持 https/],
      ['https://login.example.org:443/', /仅支持 https/],
      ['https://me@login.example.org/', /仅支持 https/],
    ] as const
  ).map(
    ([authorizeUrl, reason]) =>
      [{ network: { ...network, secrets: [{ ...secret, oauth: { ...oauth, authorizeUrl } }] } }, reason] as const,
  ),
]

test.each(refused)('a manifest with %j is refused with its reason', (change, reason) => {
  expect(validateGhostManifest({ ...small, ...change })).toEqual({ ok: false, reason: expect.stringMatching(reason) })
})

test('an update asks for what reads otherwise, not for more tools', () => {
  // The update raises the version and drops the tool; neither is a reason to ask again.
  const [old, next] = [read(full), read({ ...full, version: '1.1.0', tools: [] })]
  expect(evaluateGhostInstallConsent(old, next)).toBe(null)
  const renamed = read({ ...full, network: { ...network, secrets: [{ ...secret, label: 'Key' }] } })
  const { added, removed } = diffGhostPermissionItems(old, renamed)
  // A new label keeps the key but changes what the user reads, so the same permission shows up as
  // both removed and added.
  expect([added, removed].map((items) => items.map(({ key }) => key))).toEqual([
    ['network:secret:token'],
    ['network:secret:token'],
  ])
  expect(evaluateGhostInstallConsent(old, renamed)).toMatchObject({ kind: 'update', previousVersion: '1.0.0' })
  // Without an argument `clientId` is present but undefined, which the schema takes as absent.
  const client = (clientId?: string) =>
    read({ ...full, network: { ...network, secrets: [{ ...secret, oauth: { ...oauth, clientId } }] } })
  // A blank id passes the validator, which limits only its length, yet going from `abc` to a blank
  // counts as another client. Going from none to `abc` on the next line asks nothing.
  expect(evaluateGhostInstallConsent(client('abc'), client(' '))).toMatchObject({ builtinOauthClientChanged: true })
  expect(evaluateGhostInstallConsent(client(), client('abc'))).toBe(null)
})

test('texts of a language take their places, and nothing else', () => {
  const manifest = read(full)
  // The slash in `a/b` becomes `~1`. The outer schema has no text of its own and is therefore not
  // listed.
  expect(collectGhostSchemaLocaleShape(manifest.tools?.[0]?.parameters)).toEqual({
    '/properties/a~1b': { title: false, description: true },
  })
  const texts = {
    name: '笔记',
    tools: { find: { parameters: { '/properties/a~1b': { description: '什么' } } } },
    labels: { token: { label: '令牌' } },
  }
  const checked = validateGhostLocale(texts, manifest)
  if (!checked.ok) throw new Error(checked.reason)
  const localized = localizeGhostManifest(manifest, checked.locale)
  // The locale gives no description for the plug-in or the tool, so both keep the English one.
  expect(localized).toMatchObject({ name: '笔记', description: 'Keeps notes', tools: [{ description: 'Finds notes' }] })
  // The pointer with `~1` has to lead back to the property `a/b`, whose name stays as it was.
  expect(localized.tools?.[0]?.parameters).toEqual({ properties: { 'a/b': { description: '什么' } } })
  expect(localized.network?.secrets?.[0]).toMatchObject({ key: 'token', label: '令牌', oauth })
  // The name alone is enough to refuse it, though the entry holds no texts.
  expect(validateGhostLocale({ tools: { gone: {} } }, manifest)).toEqual({
    ok: false,
    reason: 'tools.gone: no such tool',
  })
  // `zh-TW` takes the file of its relative `zh-CN`; `de` has none and falls back to English.
  expect(['zh-TW', 'de'].map((language) => findGhostLocale(manifest.locales, language))).toEqual(['zh.json', 'en.json'])
})
