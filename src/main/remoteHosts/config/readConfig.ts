/*
 * Turns the user's SSH configuration into a list of hosts, each with the values that hold for it.
 * readDirectives supplies one flat list of directives with their conditions; namedHosts takes the
 * aliases from it, and settingsByAlias groups it once into runs and returns a lookup by alias.
 * hostOf then builds one entry from that lookup, with defaults where the configuration is silent.
 * An error from readDirectives becomes a diagnostic beside an empty list. All hosts of one read
 * share a fingerprint cache.
 */
import path from 'node:path'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { SshAuthenticationSettings, SshHostConfig } from '../types'
import { SshConfigError } from './configError'
import { splitWords } from './configText'
import {
  DEFAULT_IDENTITIES,
  expandIdentityFile,
  type FingerprintCache,
  resolveCompleteFingerprintSet,
} from './identityFiles'
import { type LocalUser, sshFolderOf } from './localUser'
import { AUTH_MARKER_PREFIX } from './managedText'
import { matchExpressionMayApplyToAlias, matchesPatternList } from './matching'
import { type Condition, type Directive, type ReadDirectives, readDirectives } from './readDirectives'

/** Nobody looks through a longer list. */
const MAX_HOSTS = 500

export interface ConfigDiagnostic {
  readonly path: string
  readonly kind: 'limit' | 'syntax' | 'io'
  readonly message: string
  readonly recoveryHint: string
}

/**
 * Where there is a diagnostic, the hosts and warnings are empty: a configuration that is read in
 * part isn't shown.
 */
export interface SshConfigRead {
  readonly hosts: readonly SshHostConfig[]
  readonly warnings: readonly string[]
  readonly diagnostic?: ConfigDiagnostic
}

interface ReadOptions {
  readonly managedConfigPath: string
  readonly user: LocalUser
}

/** The hosts that the user's own SSH configuration names. What stands in their way is told, never thrown. */
export async function readSshConfigDetailed(
  userConfigPath: string,
  { managedConfigPath, user }: ReadOptions,
): Promise<SshConfigRead> {
  let read: ReadDirectives
  try {
    read = await readDirectives(userConfigPath, user)
  } catch (error) {
    return { hosts: [], warnings: [], diagnostic: toConfigDiagnostic(userConfigPath, error) }
  }
  const named = namedHosts(read.directives)
  const warnings = [...read.warnings]
  if (named.size > MAX_HOSTS) warnings.push(`only the first ${MAX_HOSTS} hosts are listed.`)
  const settings = settingsByAlias(read)
  const fingerprints: FingerprintCache = new Map()
  const hosts: SshHostConfig[] = []
  // A Map keeps the order of insertion, so hosts are listed, and cut off, in the order in which
  // the configuration first names them.
  for (const [alias, source] of [...named].slice(0, MAX_HOSTS)) {
    // What counts is the file that names the alias first. If another file does so before the
    // managed one, the host isn't managed, even if it stands in both.
    const isManaged = source === managedConfigPath
    hosts.push(await hostOf(alias, { source, isManaged, values: settings(alias), user, fingerprints }))
  }
  return { hosts, warnings }
}

const RECOVERY_HINTS = {
  syntax: 'Fix the SSH config syntax, then refresh.',
  limit: 'Reduce Include nesting, file count, or config size, then refresh.',
  io: 'Check SSH config permissions and Include paths, then refresh.',
}

export function toConfigDiagnostic(file: string, error: unknown): ConfigDiagnostic {
  const code = errorCode(error)
  // Whatever has neither of these two codes counts as a failure to read, file system errors
  // included.
  const kind = code === 'SSH_CONFIG_LIMIT' ? 'limit' : code === 'SSH_CONFIG_SYNTAX' ? 'syntax' : 'io'
  // Errors of the file system carry a path as well, so an included file that fails is named
  // instead of the one that includes it. The optional access allows for a thrown null or
  // undefined.
  const own = error instanceof SshConfigError ? error.path : (error as { path?: unknown } | null)?.path
  const place = typeof own === 'string' ? own : file
  return { path: place, kind, message: errorText(error), recoveryHint: RECOVERY_HINTS[kind] }
}

/** What a `Host` line calls by its name, with the file that does so first. */
function namedHosts(directives: readonly Directive[]): ReadonlyMap<string, string> {
  const named = new Map<string, string>()
  for (const { keyword, args, file } of directives) {
    if (keyword !== 'host') continue
    // `Host web *.lan !db` yields `web` alone.
    for (const alias of splitWords(args)) {
      if (isAlias(alias) && !named.has(alias)) named.set(alias, file)
    }
  }
  return named
}

/** A pattern is no host, and what begins like an option would be taken for one. */
const isAlias = (word: string) => !/^-|[*?!\p{Cc}]/u.test(word) && word.length <= 256

/** The first value of each directive that holds for an alias, and all of those that add up. */
interface HostValues {
  /**
   * The first word of the first line that holds, or undefined where none sets the keyword.
   */
  first(keyword: string): string | undefined
  /**
   * One value from each run that sets the keyword, in file order; only for `identityfile` can a
   * single run give several.
   */
  all(keyword: string): readonly string[]
  readonly marker?: string
}

/** Directives that follow each other below the same conditions. */
interface Run {
  /**
   * This very array is what tells runs apart: it is compared by identity, not by content.
   */
  readonly conditions: readonly Condition[]
  readonly values: Map<string, string[]>
  marker?: string
}

/** OpenSSH takes no more of them. */
const MAX_IDENTITIES = 100

/** Finds what holds for an alias without looking at the sections of all others. */
function settingsByAlias({ directives, comments }: ReadDirectives): (alias: string) => HostValues {
  const runs: Run[] = []
  // readDirectives makes one conditions array for each `Host` or `Match` and hands it to all that
  // stands below, comments included. The array itself can thus serve as the key that brings a
  // marker and its directives together.
  const markers = new Map<readonly Condition[], string>()
  for (const { text, conditions } of comments) {
    if (text.startsWith(AUTH_MARKER_PREFIX)) markers.set(conditions, text.slice(AUTH_MARKER_PREFIX.length).trim())
  }
  for (const { keyword, args, conditions } of directives) {
    let run = runs.at(-1)
    // A section that is interrupted by an included file with sections of its own continues as a
    // new run with the same conditions, so the order of the file is kept.
    if (run?.conditions !== conditions) {
      const marker = markers.get(conditions)
      run = { conditions, values: new Map(), ...(marker && { marker }) }
      runs.push(run)
    }
    const values = run.values.get(keyword)
    if (!values) run.values.set(keyword, [args])
    else if (keyword === 'identityfile' && values.length < MAX_IDENTITIES) values.push(args)
  }
  const named = new Map<string, number[]>()
  const general: number[] = []
  for (const [index, { conditions }] of runs.entries()) {
    const [only, ...more] = conditions
    // Only a run below a single `Host` line of plain names can be looked up by alias. Wildcards,
    // negations, `Match`, nested conditions and lines above the first section go into `general`,
    // which is tested for each alias.
    const names = only && !more.length && 'patterns' in only && only.patterns.every(isAlias) ? only.patterns : undefined
    if (!names) general.push(index)
    // The Set keeps `Host a a` from listing a run twice, and is empty where there are no names.
    for (const alias of new Set(names)) {
      const indexes = named.get(alias)
      if (indexes) indexes.push(index)
      else named.set(alias, [index])
    }
  }
  return (alias) => {
    const ofAll = general.filter((index) => runs[index]?.conditions.every((one) => mayHold(one, alias)))
    // Sorting brings back the file order on which "first value wins" rests: 4 from the names and 0
    // and 7 from the general ones give 0, 4, 7. It needs the comparison by number, since the
    // default one would put 10 before 9.
    const holding = [...(named.get(alias) ?? []), ...ofAll].sort((a, b) => a - b).flatMap((index) => runs[index] ?? [])
    const all = (keyword: string) =>
      holding.flatMap(({ values }) => values.get(keyword) ?? []).map((args) => splitWords(args)[0] ?? '')
    const marker = holding.find((run) => run.marker)?.marker
    return { first: (keyword) => all(keyword)[0], all, ...(marker && { marker }) }
  }
}

/**
 * A `Match` that can't be decided from the alias counts as holding, so its values may appear for a
 * host.
 */
const mayHold = (condition: Condition, alias: string) =>
  'patterns' in condition
    ? matchesPatternList(alias, condition.patterns)
    : matchExpressionMayApplyToAlias(condition.expression, alias)

interface Host {
  readonly source: string
  readonly isManaged: boolean
  readonly values: HostValues
  readonly user: LocalUser
  readonly fingerprints: FingerprintCache
}

async function hostOf(alias: string, { source, isManaged, values, user, fingerprints }: Host): Promise<SshHostConfig> {
  // Words that aren't numbers become NaN. Like 0 or 70000, they end up as port 22 below.
  const port = Number(values.first('port') ?? 22)
  const proxyJump = withoutNone(values.first('proxyjump'))
  const hostKeyAlias = values.first('hostkeyalias')
  const base = {
    alias,
    hostname: hostnameOf(values.first('hostname') ?? alias, alias),
    port: Number.isInteger(port) && port > 0 && port < 65536 ? port : 22,
    user: values.first('user') ?? user.name,
    ...(proxyJump && { proxyJump }),
    ...(hostKeyAlias && { hostKeyAlias }),
  }
  const identities = readIdentities(values.all('identityfile'), base, user)
  // With a ProxyJump the ProxyCommand isn't looked at. Otherwise its problem is told before one
  // with the identity files, as there is room for one reason only.
  const problem = proxyJump ? identities.problem : (proxyProblem(values.first('proxycommand')) ?? identities.problem)
  // A marker `key` or `agent` decides. Without one, `key` is chosen if at least one identity file
  // is configured, else `agent`.
  const authMethod = authMethodOf(values.marker, identities.files.length > 0)
  const identitiesOnly = values.first('identitiesonly')?.toLowerCase() === 'yes'
  // Fingerprints are worked out only if the agent is used and IdentitiesOnly limits it to certain
  // keys; without that limit, or with a problem already found, the key files need not be read.
  const sshAuthentication: SshAuthenticationSettings = {
    ...(values.marker && { marker: values.marker }),
    ...(values.first('identityagent') && { identityAgent: values.first('identityagent') }),
    identitiesOnly,
    configuredIdentityFiles: identities.files,
    ...(problem && { unsupportedReason: problem }),
    ...(!problem &&
      authMethod === 'agent' &&
      identitiesOnly &&
      (await agentKeys(identities.files, user, fingerprints))),
  }
  const [identityFile] = identities.files
  return {
    id: alias,
    ...base,
    authMethod,
    ...(identityFile && { identityFile }),
    source,
    managedByMarnu: isManaged,
    sshAuthentication,
  }
}

/**
 * The word counts in any case, so `None` is treated as unset too.
 */
export const withoutNone = (value: string | undefined) => (value?.toLowerCase() === 'none' ? undefined : value)

/** Going past it would lead to another machine, or to none. */
export const proxyProblem = (command: string | undefined) =>
  withoutNone(command) &&
  'the SSH configuration reaches this host through a ProxyCommand, which Marnu does not run; use ProxyJump instead'

/** "%h" is the name by which the host was asked for. */
const hostnameOf = (value: string, alias: string) => value.replace(/%[%hn]/g, (token) => (token === '%%' ? '%' : alias))

/** Without a word of the user's, a configured file says how to log in. */
const authMethodOf = (marker: string | undefined, hasFiles: boolean) =>
  marker === 'agent' || (marker !== 'key' && !hasFiles) ? 'agent' : 'key'

function readIdentities(
  configured: readonly string[],
  host: Parameters<typeof expandIdentityFile>[1],
  user: LocalUser,
): { readonly files: readonly string[]; readonly problem?: string } {
  const files = new Set<string>()
  // The limit for a run doesn't bound the sum over several runs, so it is applied again here.
  for (const value of configured.slice(0, MAX_IDENTITIES)) {
    // Skips `none` and empty values; the other files still count.
    if (!withoutNone(value)) continue
    const place = expandIdentityFile(value, host, user)
    if ('unsupportedToken' in place) {
      // The first unknown token ends the reading. Files found before it are still returned,
      // together with the problem.
      return {
        files: [...files],
        problem: `IdentityFile has the token ${place.unsupportedToken}, which Marnu doesn't know`,
      }
    }
    // A Set drops repeated paths and keeps the first position, which matters because hostOf takes
    // the first file as the host's identityFile.
    files.add(place.filePath)
  }
  return { files: [...files] }
}

async function agentKeys(files: readonly string[], user: LocalUser, cache: FingerprintCache) {
  // With no file configured, the default names in the user's `.ssh` folder stand in, and the flag
  // tells the resolver that they weren't asked for by name.
  const areDefaults = files.length === 0
  const paths = areDefaults ? DEFAULT_IDENTITIES.map((name) => path.join(sshFolderOf(user), name)) : files
  const set = await resolveCompleteFingerprintSet(paths, areDefaults, cache)
  return 'fingerprints' in set ? { allowedAgentFingerprints: set.fingerprints } : set
}
