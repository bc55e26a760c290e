import type { GhostManifest, GhostSecretDeclaration } from './manifest'

/** One thing that a plug-in may do, as the user reads it. The texts stand below "settings.ghosts.perm.". */
export interface GhostPermissionItem {
  /** Unique within a manifest, such as "agent:tasks" or "network:secret:token". */
  readonly key: string
  /** "tool" for what agents may call. */
  readonly kind: string
  readonly labelKey: string
  readonly labelArgs?: Readonly<Record<string, string | number>>
  readonly detailKey?: string
  readonly detailArgs?: Readonly<Record<string, string | number>>
  /** Words of the plug-in's maker. */
  readonly detail?: string
}

/** What the user is asked before a plug-in is installed or gets more rights. */
export type GhostConsentFacts =
  | {
      readonly kind: 'install'
      readonly ghostId: string
      readonly name: string
      readonly version: string
      readonly permissions: readonly GhostPermissionItem[]
    }
  | {
      readonly kind: 'update'
      readonly ghostId: string
      readonly name: string
      readonly version: string
      readonly previousVersion: string
      readonly added: readonly GhostPermissionItem[]
      readonly removed: readonly GhostPermissionItem[]
      readonly unchangedCount: number
      readonly builtinOauthClientChanged: boolean
    }

export type GhostInstallOrigin = 'market' | 'custom-market' | 'local-file' | 'agent-forge' | 'builtin'

export interface GhostConsentRequest {
  readonly requestId: string
  readonly initiator: 'user' | 'agent'
  readonly origin: GhostInstallOrigin
  readonly originLabel?: string
  readonly facts: GhostConsentFacts
}

/** The manifest of a package that nobody has agreed to yet. */
export interface InspectedGhost {
  readonly manifest: GhostManifest
  readonly packageSha256: string
}

/**
 * All that a manifest lets a plug-in do, the gravest first: a program of its own can do whatever the user can, so that
 * must not stand as one line among ten.
 */
export function listGhostPermissions(manifest: GhostManifest): readonly GhostPermissionItem[] {
  const { node, subscribe, agent, marnu, network, preview, skill, tools } = manifest
  return [
    ...(node ? [item('node', 'program', { detailKey: 'nodeDetail', detailArgs: { entry: node.entry } })] : []),
    ...(node?.secretBindings ?? []).map(({ key, label, hint }) => named('node:secret', key, 'secret', label, hint)),
    ...(subscribe?.hooks ?? []).map((name) => item(`hook:${name}`, 'hook')),
    ...(subscribe?.topics ?? []).map((name) => item(`topic:${name}`, 'hook')),
    ...AGENT_ABILITIES.filter((ability) => agent?.[ability] === true).map((ability) =>
      item(`agent:${ability}`, 'agent'),
    ),
    ...(network?.hosts ?? []).map((host) => named('network:host', host, 'network', host)),
    ...(network?.secrets ?? []).map(describeSecret),
    ...(network?.connections ?? []).map(({ key, label }) => named('network:connection', key, 'secret', label)),
    ...Object.entries(marnu ?? {}).flatMap(([group, items]) =>
      items.map((one) => item(`marnu:${group}.${one}`, 'job')),
    ),
    ...SWITCHES.filter((ability) => manifest[ability] === true).map((ability) => item(ability, ability)),
    ...(preview?.hosts ?? []).map((host) => named('preview:host', host, 'network', host)),
    ...(manifest.card ? [item(manifest.card.externalLinks ? 'card:links' : 'card', 'card')] : []),
    ...(skill?.items ?? []).map(({ name, description }) => named('skill', name, 'skill', name, description)),
    ...(tools ?? []).map(({ name, description }) => named('tool', name, 'tool', name, description)),
  ]
}

const AGENT_ABILITIES = ['tasks', 'errand', 'background', 'schedule'] as const
const SWITCHES = ['workspace', 'fs', 'library', 'notify', 'badge', 'confirm'] as const

function item(key: string, kind: string, more: Partial<GhostPermissionItem> = {}): GhostPermissionItem {
  return { key, kind, labelKey: key.replace(/[:.-](\w)/g, (_, letter: string) => letter.toUpperCase()), ...more }
}

/** What the author has named: the text says what kind of thing it is. */
function named(group: string, key: string, kind: string, name: string, detail?: string): GhostPermissionItem {
  return { ...item(group, kind), key: `${group}:${key}`, labelArgs: { name }, ...(detail && { detail }) }
}

/** A key that the user types is another thing than a login that he has elsewhere. */
function describeSecret({ key, label, hint, source = '', oauth }: GhostSecretDeclaration): GhostPermissionItem {
  const detail = [hint, oauth?.scopes?.join(', ')].filter(Boolean).join(' · ')
  const typed = named('network:secret', key, 'secret', label, detail)
  return Object.hasOwn(LOGINS, source) ? { ...typed, labelKey: LOGINS[source] ?? typed.labelKey } : typed
}

const LOGINS: Readonly<Record<string, string>> = {
  oauth: 'networkLogin',
  'gh-cli': 'networkGithubLogin',
  'login-email': 'networkEmail',
  'oidc-token': 'networkAccountToken',
}

export interface GhostPermissionDiff {
  readonly added: readonly GhostPermissionItem[]
  readonly removed: readonly GhostPermissionItem[]
  readonly unchanged: readonly GhostPermissionItem[]
  readonly builtinOauthClientChanged: boolean
}

/** Compares what the user reads: an item that reads otherwise is new, and the old one is gone. */
export function diffGhostPermissionItems(old: GhostManifest, next: GhostManifest): GhostPermissionDiff {
  const [before, after] = [listGhostPermissions(old), listGhostPermissions(next)]
  const [known, wanted] = [before, after].map((items) => new Set(items.map(projectionOf))) as [Set<string>, Set<string>]
  return {
    added: after.filter((one) => !known.has(projectionOf(one))),
    removed: before.filter((one) => !wanted.has(projectionOf(one))),
    unchanged: after.filter((one) => known.has(projectionOf(one))),
    builtinOauthClientChanged: changedBuiltinOauthClientSecretKeys(old, next).length > 0,
  }
}

const projectionOf = ({ key, labelKey, labelArgs, detailKey, detailArgs, detail }: GhostPermissionItem) =>
  JSON.stringify([key, labelKey, labelArgs, detailKey, detailArgs, detail])

/** The secrets whose logins now belong to another program of the provider's. */
export function changedBuiltinOauthClientSecretKeys(old: GhostManifest, next: GhostManifest): readonly string[] {
  if (old.id !== next.id) return []
  return (next.network?.secrets ?? []).flatMap(({ key, oauth }) => {
    const before = old.network?.secrets?.find((secret) => secret.key === key)?.oauth
    if (!oauth || !before || oauth.tokenBroker || before.tokenBroker) return []
    const clientId = before.clientId?.trim()
    return clientId && clientId !== oauth.clientId?.trim() ? [key] : []
  })
}

/** What has to be asked before the package may take its place; null when there is nothing new to agree to. */
export function evaluateGhostInstallConsent(
  installed: GhostManifest | null,
  next: GhostManifest,
): GhostConsentFacts | null {
  const { id: ghostId, name, version } = next
  if (!installed) return { kind: 'install', ghostId, name, version, permissions: listGhostPermissions(next) }
  const facts = describeGhostUpdate(installed, next)
  return facts.added.length || facts.builtinOauthClientChanged ? facts : null
}

/** What changes for the user, be it nothing. */
export function describeGhostUpdate(
  installed: GhostManifest,
  next: GhostManifest,
): Extract<GhostConsentFacts, { readonly kind: 'update' }> {
  const { id: ghostId, name, version } = next
  const { added, removed, unchanged, builtinOauthClientChanged } = diffGhostPermissionItems(installed, next)
  const withoutTools = (items: readonly GhostPermissionItem[]) => items.filter(({ kind }) => kind !== 'tool')
  return {
    ...{ kind: 'update', ghostId, name, version, previousVersion: installed.version },
    ...{ added: withoutTools(added), removed: withoutTools(removed), unchangedCount: withoutTools(unchanged).length },
    builtinOauthClientChanged,
  }
}
