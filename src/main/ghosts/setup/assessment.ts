/*
 * Works out whether a plug-in has what it needs from the user, and what can be done about the
 * rest. The manifest yields groups of alternative requirements, each requirement is checked
 * through the probes and becomes an item with a state and actions, and the assessment is ready
 * when each group has a satisfied item. From an assessment the later functions derive a short
 * status or, if it is ready, a new request to sign in or enter something again. Nothing is kept
 * between calls.
 */
import { createHash } from 'node:crypto'
import type { GhostManifest, GhostRequirement } from '@marnu/maker-shared/ghosts/manifest'
import {
  GHOST_SECRET_MAX_LENGTH,
  type GhostSetupAction,
  type GhostSetupAssessment,
  type GhostSetupField,
  type GhostSetupGroup,
  type GhostSetupItem,
  type GhostSetupNeed,
  type GhostSetupState,
  type GhostSetupStatus,
} from '@marnu/maker-shared/ghosts/setup'

/** What is there already. */
export interface GhostSetupProbes {
  secretSaved(key: string): boolean | Promise<boolean>
  oauthStatus(key: string): {
    readonly clientConfigured: boolean
    readonly connected: number
    readonly expired: number
  }
  connectionCount(key: string): number
  /** Of the plug-in's own settings. */
  kvValue(key: string): unknown
}

interface AssessmentOptions {
  readonly revision: number
  /** Fails where something can't be read. Else that counts as missing. */
  readonly strict?: boolean
  /** What the app itself asks for. */
  readonly additionalGroups?: readonly GhostSetupGroup[]
}

/** The sources that give a key without the user. */
const WITHOUT_USER = ['login-email', 'gh-cli', 'oidc-token']

/**
 * The kind keeps a secret and a connection with the same key apart, as in secret:mail and
 * connection:mail.
 */
const refOf = ({ kind, key }: Pick<GhostRequirement, 'kind' | 'key'>) => `${kind}:${key}`

/** What the plug-in can't do without. Each group is satisfied by any one of its requirements. */
export function deriveRequirementGroups(manifest: GhostManifest): readonly (readonly GhostRequirement[])[] {
  // Groups written in the manifest hold as they are, even none at all. Without them, what is
  // declared becomes a single group, so any one key or connection is enough.
  if (manifest.setup) return manifest.setup.requires.map(({ anyOf }) => anyOf)
  const all = declaredRequirements(manifest, ({ source }) => !WITHOUT_USER.includes(source ?? ''))
  // An empty group could never be satisfied, so where nothing is declared there is no group.
  return all.length ? [all] : []
}

/** All that the user can give it, whether it needs that or not. */
export function declaredRequirements(
  { network, node }: GhostManifest,
  isWanted: (secret: { readonly source?: string }) => boolean = () => true,
): readonly GhostRequirement[] {
  const named = (
    kind: GhostRequirement['kind'],
    of: readonly { readonly key: string; readonly label: string }[] = [],
  ) => of.map(({ key, label }) => ({ kind, key, label }))
  // The filter reaches only the network secrets; node bindings are left out by their oauthSecret
  // alone.
  return [
    ...named('secret', network?.secrets?.filter(isWanted)),
    ...named(
      'secret',
      node?.secretBindings?.filter(({ oauthSecret }) => !oauthSecret),
    ),
    ...named('connection', network?.connections),
  ]
}

export async function evaluateGhostSetupAssessment(
  manifest: GhostManifest,
  probes: GhostSetupProbes,
  { revision, strict = true, additionalGroups = [] }: AssessmentOptions,
): Promise<GhostSetupAssessment> {
  if (!Number.isInteger(revision) || revision < 0) {
    throw new Error('setup assessment revision must be a non-negative integer')
  }
  const own = await Promise.all(
    deriveRequirementGroups(manifest).map(async (requirements, index): Promise<GhostSetupGroup> => {
      const items = requirements.map((requirement) => assessRequirement(manifest, requirement, probes, strict))
      return { id: `manifest:${index + 1}`, mode: 'any_of', items: await Promise.all(items) }
    }),
  )
  const groups = [...own, ...additionalGroups]
  // Groups of the app count like the plug-in's own. With no groups at all this is ready, as
  // nothing is asked.
  const isReady = groups.every(({ items }) => items.some(({ state }) => state === 'satisfied'))
  return { state: isReady ? 'ready' : 'required', revision, groups }
}

export async function assessRequirement(
  manifest: GhostManifest,
  requirement: GhostRequirement,
  probes: GhostSetupProbes,
  strict = true,
): Promise<GhostSetupItem> {
  const { kind, key } = requirement
  const attempt = async <T>(read: () => T | Promise<T>, otherwise: T): Promise<T> => {
    try {
      // Awaited here, so that a probe whose promise fails lands in the catch as well.
      return await read()
    } catch (error) {
      if (strict) throw error
      return otherwise
    }
  }
  const saved = (isThere: boolean): GhostSetupState => (isThere ? 'satisfied' : 'missing')
  const ref = refOf(requirement)
  if (kind === 'kv') {
    const value = await attempt(() => probes.kvValue(key), undefined)
    const action = { id: `open_plugin_settings:${ref}`, kind: 'open_plugin_settings' } as const
    // A stored false or 0 counts as set; only an absent, null or empty value is missing.
    const isThere = value !== undefined && value !== null && value !== ''
    const actions = manifest.settingsHtml ? [action] : []
    return { ref, kind: 'plugin_config', label: requirement.label, state: saved(isThere), actions }
  }
  if (kind === 'connection') {
    const { label } = manifest.network?.connections?.find((one) => one.key === key) ?? { label: key }
    const count = await attempt(() => probes.connectionCount(key), 0)
    const action = { id: `manage_connection:${ref}`, kind: 'manage_connection', fields: CONNECTION } as const
    return { ref, kind, label, state: saved(count > 0), actions: [action] }
  }
  const secret = manifest.network?.secrets?.find((one) => one.key === key)
  // If a network secret and a node binding share the key, the label, hint and link of the network
  // secret are used.
  const declared = secret ?? manifest.node?.secretBindings?.find((one) => one.key === key)
  const { label = key, hint: description, url: link } = declared ?? {}
  const about = { ref, label, ...(description && { description }), ...(isPlainLink(link) && { link }) }
  if (secret?.oauth) {
    const unknown = { clientConfigured: false, connected: 0, expired: 0 }
    const { clientConfigured, connected, expired } = await attempt(() => probes.oauthStatus(key), unknown)
    const { clientId, tokenBroker } = secret.oauth
    const signIn = { id: connectActionId(ref), kind: 'oauth_connect' } as const
    // Whoever has to bring a program of his own can also exchange it.
    const client = !clientId && !tokenBroker ? [form(manifest, `${ref}:client`, CLIENT)] : []
    // Without a client there is nothing to sign in with, so at most its form is offered, and that
    // only where the manifest names neither clientId nor tokenBroker.
    const actions = clientConfigured ? [signIn, ...client] : client
    // One working sign-in is enough: 1 connected and 2 expired is satisfied, 0 and 2 is expired.
    const state = connected > 0 ? 'satisfied' : expired > 0 ? 'expired' : 'missing'
    return { ...about, kind: 'oauth', state, actions }
  }
  const isThere = await attempt(() => probes.secretSaved(key), false)
  // A key that the manifest doesn't declare gets no form, nor does one from login-email or
  // oidc-token. One from gh-cli does, so it can also be typed.
  const isTyped = declared && secret?.source !== 'login-email' && secret?.source !== 'oidc-token'
  return { ...about, kind: 'secret', state: saved(isThere), actions: isTyped ? [form(manifest, ref, VALUE)] : [] }
}

/** The user sees where it leads: no name before the host can pass for one. */
function isPlainLink(link = ''): boolean {
  const url = URL.parse(link)
  return url?.protocol === 'https:' && !url.username && !url.password
}

export const connectActionId = (ref: string) => `oauth_connect:${ref}`

const field = (id: GhostSetupField['id'], isSecret: boolean, isRequired: boolean, maxLength: number) => ({
  ...{ id, isSecret, isRequired, maxLength },
})
const VALUE = [field('value', true, true, GHOST_SECRET_MAX_LENGTH)]
const CLIENT = [field('clientId', false, true, 512), field('clientSecret', true, false, GHOST_SECRET_MAX_LENGTH)]
const CONNECTION = [
  field('host', false, true, 253),
  field('value', true, true, GHOST_SECRET_MAX_LENGTH),
  field('name', false, false, 80),
]

function form({ id }: GhostManifest, ref: string, fields: readonly GhostSetupField[]): GhostSetupAction {
  // The same plug-in and ref give the same id in each assessment, so an action can be recognised
  // later by its id. The zero character parts the two: ab with c and a with bc hash differently.
  const hash = createHash('sha256').update(`${id}\0${ref}`).digest('hex').slice(0, 24)
  return { id: `inline_form:${hash}`, kind: 'inline_form', fields }
}

/** What is missing, and what has run out. */
export function ghostSetupStatus({ groups }: GhostSetupAssessment): GhostSetupStatus {
  // Keyed by ref, so what has expired in two groups is listed once.
  const reauth = new Map<string, GhostSetupNeed>()
  const missingGroups: GhostSetupNeed[][] = []
  for (const { items } of groups) {
    if (items.some(({ state }) => state === 'satisfied')) continue
    // An unsatisfied group can go both ways: with one item missing and one expired, the first
    // lands in missingGroups and the second in reauth.
    const missing = items.filter(({ state }) => state !== 'expired').map(needOf)
    if (missing.length) missingGroups.push(missing)
    for (const item of items) if (item.state === 'expired') reauth.set(item.ref, needOf(item))
  }
  return { ready: !missingGroups.length && !reauth.size, missingGroups, reauth: [...reauth.values()] }
}

function needOf({ ref, label, kind }: GhostSetupItem): GhostSetupNeed {
  const short = kind === 'plugin_config' ? 'kv' : kind === 'oauth' || kind === 'connection' ? kind : 'key'
  return { ref, label, kind: short }
}

/** For a plug-in that works, but misses rights that it has asked for. */
export function toReauthInteractionAssessment(assessment: GhostSetupAssessment): GhostSetupAssessment | null {
  const { state, revision, reauthSuggest } = assessment
  if (state !== 'ready' || !reauthSuggest) return null
  const { secretKey, item } = reauthSuggest
  return {
    ...{ state: 'required', revision },
    groups: [{ id: `reauth:${secretKey}`, mode: 'any_of', items: [{ ...item, state: 'expired' }] }],
  }
}

/**
 * The one action per kind that gives a fresh value. plugin_config has none, so settings drop out,
 * and an oauth item loses its client form.
 */
const RENEWING = { oauth: 'oauth_connect', connection: 'manage_connection', secret: 'inline_form' } as const

/** For somebody who wants to give it all anew: what is left of that. */
export function toExplicitReauthInteractionAssessment(
  assessment: GhostSetupAssessment,
  usedActionIds: ReadonlySet<string>,
): GhostSetupAssessment | null {
  if (assessment.state !== 'ready') return null
  const groups = assessment.groups.flatMap((group) => {
    // One used action settles its whole group. If a group offers a key and a connection, using the
    // form of the key takes the connection off the list too.
    if (group.items.some(({ actions }) => actions.some(({ id }) => usedActionIds.has(id)))) return []
    const items = group.items.flatMap((item): GhostSetupItem[] => {
      const actions = item.actions.filter(({ kind }) => kind === RENEWING[item.kind as keyof typeof RENEWING])
      return actions.length ? [{ ...item, state: 'expired', actions }] : []
    })
    return items.length ? [{ ...group, items }] : []
  })
  // Null once nothing is left to renew, so a caller never gets a request without groups.
  return groups.length ? { state: 'required', revision: assessment.revision, groups } : null
}
