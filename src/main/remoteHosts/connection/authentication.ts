/*
 * Turns the configuration of a host into what ssh2 logs in with: an agent, a private key or both.
 * Settings without a marker take the way of a terminal login; otherwise `authMethod` decides
 * between the key file and the agent. Where fingerprints limit the choice, the agent is wrapped in
 * a `FilteredAgent`. The same settings also yield a text for comparing configurations, a hint for
 * a refused login and the list of places to hide from pages. Nothing is kept between calls, so key
 * files are read anew for each login.
 */
import { readFile } from 'node:fs/promises'
import ssh2, { type ConnectConfig } from 'ssh2'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { SshAuthenticationSettings, SshHostConfig } from '../types'
import { previewAgentEndpoint, resolveAgentEndpoint } from './agentEndpoint'
import { SshError } from './errors'
import { FilteredAgent } from './filteredAgent'
import { parseKey, resolveIdentityFingerprints } from './identities'

/** Two configurations with the same text authenticate in the same way. */
export function effectiveAuthenticationFingerprint(config: SshHostConfig): string {
  const { authMethod: method, identityFile = null, sshAuthentication: settings } = config
  const unsupportedReason = settings?.unsupportedReason ?? null
  if (method === 'key') return JSON.stringify({ method, identityFile, unsupportedReason })
  // What counts is the endpoint that the setting leads to, or the reason why it leads to none, so
  // two spellings of one socket give the same text.
  const preview = previewAgentEndpoint(settings?.identityAgent)
  // JSON would drop undefined entries, hence the nulls. For the allowed fingerprints null and `[]`
  // differ: the first sets no list, the second allows no key at all.
  return JSON.stringify({
    method,
    marker: settings?.marker ?? null,
    explicitPin: identityFile,
    identitiesOnly: settings?.identitiesOnly ?? false,
    endpoint: preview.endpoint ?? null,
    endpointUnsupported: preview.unsupportedReason ?? null,
    endpointUnavailable: preview.unavailableReason ?? null,
    configuredIdentityFiles: settings?.configuredIdentityFiles ?? [],
    allowedAgentFingerprints: settings?.allowedAgentFingerprints ?? null,
    unsupportedReason,
  })
}

/** What the user can do about a refused login. */
export function authFailureHint({
  authMethod,
  identityFile,
  sshAuthentication,
  user,
  hostname,
  port,
}: SshHostConfig): string {
  // Ends in a space so that the command joins up: port 2222 gives `-p 2222 `, port 22 gives
  // nothing.
  const portPart = port && port !== 22 ? `-p ${port} ` : ''
  if (authMethod === 'key') {
    // `isAuthFailure` looks for "was rejected by the remote" here and for "has no key the remote
    // accepts" in the agent's hints. Whoever rewords them has to change its list too.
    return `The configured identity file was rejected by the remote. Verify it is the right key for ${user}@${hostname}, or run \`ssh-copy-id ${portPart}-i <public-key-file> ${user}@${hostname}\` with its matching public key.`
  }
  if (authMethod !== 'agent') return `Authentication failed connecting as ${user}@${hostname}.`
  // With a pinned key or an allowed list the agent may hold other keys that were never offered, so
  // the advice is to load the right one.
  if (identityFile || sshAuthentication?.allowedAgentFingerprints?.length) {
    return 'SSH agent has no key the remote accepts from the configured identity set. Load the matching private key with `ssh-add`, then try again.'
  }
  return `SSH agent has no key the remote accepts. Run \`ssh-copy-id ${portPart}${user}@${hostname}\` from your terminal to install your pubkey, or re-add this host with "Identity file" auth.`
}

export interface CredentialReplacement {
  /**
   * Replaced literally, so dots or brackets in a path need no escaping.
   */
  readonly value: string
  readonly replacement: '<identity-file>' | '<identity-agent>'
}

/** The places of the user's keys, which no page has to know. */
export function credentialReplacements({
  identityFile,
  sshAuthentication: settings,
}: SshHostConfig): CredentialReplacement[] {
  const found = new Map<string, CredentialReplacement['replacement']>()
  const add = (value: string | undefined, replacement: CredentialReplacement['replacement']) => {
    // A blank value is skipped, since replacing an empty text would put the placeholder between
    // all characters. A place that is both a key file and the agent ends up as `<identity-agent>`,
    // because only a file gives way to an earlier entry.
    if (!value?.trim() || (found.has(value) && replacement === '<identity-file>')) return
    found.set(value, replacement)
  }
  for (const file of [identityFile, ...(settings?.configuredIdentityFiles ?? [])]) add(file, '<identity-file>')
  const agent = settings?.identityAgent
  if (agent !== 'none') add(agent, '<identity-agent>')
  // Messages can hold the setting as written or as resolved, such as `~/my agent.sock` and
  // `/home/ada/my agent.sock`, so both are listed.
  add(previewAgentEndpoint(agent).endpoint, '<identity-agent>')
  const isAgent = ({ replacement }: CredentialReplacement) => Number(replacement === '<identity-agent>')
  // The longest come first, else a path that begins another one would break it up. Two different
  // values of equal length can't contain each other; there the agent merely goes first.
  return [...found]
    .map(([value, replacement]) => ({ value, replacement }))
    .sort((a, b) => b.value.length - a.value.length || isAgent(b) - isAgent(a))
}

export const redactCredentials = (config: SshHostConfig, text: string): string =>
  credentialReplacements(config).reduce((left, { value, replacement }) => left.replaceAll(value, replacement), text)

type Credentials = Pick<ConnectConfig, 'agent' | 'privateKey'>

/** What the connection logs in with. */
export async function findCredentials(config: SshHostConfig): Promise<Credentials> {
  const { authMethod, identityFile, sshAuthentication: settings } = config
  // Comes before any file or agent is touched, so nothing is tried with settings that can't be
  // honoured.
  if (settings?.unsupportedReason) throw new SshError('SSH_CONFIG_AUTH_UNSUPPORTED', settings.unsupportedReason)
  // This goes before `authMethod`: without a marker even `key` takes the terminal's way.
  if (settings && !settings.marker) return findWhatSshTries(settings)
  if (authMethod === 'key') return readIdentity(config)
  const agent = ssh2.createAgent(await resolveAgentEndpoint(settings?.identityAgent))
  // A stored list wins over the pinned file. With neither, the agent offers all its keys. An empty
  // stored list doesn't fall back to the file; `FilteredAgent` refuses it.
  const allowed = settings?.allowedAgentFingerprints ?? (identityFile ? await pinnedKey(identityFile) : undefined)
  return { agent: allowed ? new FilteredAgent(agent, allowed) : agent }
}

/** Where the user has said nothing to the app, a login is what it is in a terminal: the agent's keys, and a key file. */
async function findWhatSshTries(settings: SshAuthenticationSettings): Promise<Credentials> {
  const { identityAgent, identitiesOnly, configuredIdentityFiles: files } = settings
  // Looked up before the agent, because the catch below falls back on it.
  const privateKey = await findPlainKey(files)
  const allowed = settings.allowedAgentFingerprints ?? (identitiesOnly ? await publicKeysOf(files) : undefined)
  try {
    // This throw lands in the catch below. A key file without a passphrase and without a `.pub`
    // beside it gives no fingerprint, so the list is empty, yet the login goes on with the file
    // itself.
    if (allowed?.length === 0) throw new SshError('SSH_KEY_FILE_NOT_FOUND', 'no configured identity file can be used')
    const agent = ssh2.createAgent(await resolveAgentEndpoint(identityAgent))
    return { agent: allowed ? new FilteredAgent(agent, allowed) : agent, ...(privateKey && { privateKey }) }
  } catch (error) {
    // With a usable key file, no trouble with the agent matters; without one, the agent's error is
    // the answer.
    if (privateKey) return { privateKey }
    throw error
  }
}

/** The first one that needs no passphrase. */
async function findPlainKey(files: readonly string[]): Promise<Buffer | undefined> {
  for (const file of files) {
    // A file that can't be read is passed over, and the next one gets its turn.
    const content = await readFile(file).catch(() => undefined)
    const key = content && parseKey(content)
    // A key behind a passphrase parses to an Error, and a public key fails `isPrivateKey`; both
    // are skipped.
    if (key && !(key instanceof Error) && key.isPrivateKey()) return content
  }
  return undefined
}

/**
 * The files are read at once, but the results keep the order of the files, which becomes the order
 * in which the agent's keys are offered. A file without a public key adds nothing and doesn't
 * fail.
 */
const publicKeysOf = async (files: readonly string[]) =>
  (await Promise.all(files.map(resolveIdentityFingerprints))).flatMap(({ fingerprints }) => fingerprints)

async function readIdentity({ identityFile, sshAuthentication }: SshHostConfig): Promise<Credentials> {
  if (!identityFile) throw new SshError('SSH_KEY_FILE_NOT_FOUND', 'no identity file is configured for this host')
  let privateKey: Buffer
  try {
    privateKey = await readFile(identityFile)
  } catch (error) {
    const isMissing = errorCode(error) === 'ENOENT'
    const message = isMissing ? `there is no identity file ${identityFile}` : errorText(error)
    throw new SshError('SSH_KEY_FILE_NOT_FOUND', message, { cause: error })
  }
  const key = parseKey(privateKey)
  if (!(key instanceof Error)) return { privateKey }
  // Nobody is asked for a passphrase here. Once it was given to the agent, the key can be used through that.
  const fingerprints = await pinnedKey(identityFile).catch(() => undefined)
  // Stays empty when no public key is found or the agent has no endpoint; then the error below
  // names what was wrong with the file itself.
  const endpoint = fingerprints && previewAgentEndpoint(sshAuthentication?.identityAgent).endpoint
  if (fingerprints && endpoint) return { agent: new FilteredAgent(ssh2.createAgent(endpoint), fingerprints) }
  throw new SshError(
    'SSH_KEY_FILE_NOT_FOUND',
    `the identity file ${identityFile} can't be used: ${key.message}. Load it with \`ssh-add\`, then try again.`,
  )
}

/**
 * Throws where nothing is found, so a caller never gets an empty list.
 */
async function pinnedKey(identityFile: string): Promise<readonly string[]> {
  const { fingerprints, missing } = await resolveIdentityFingerprints(identityFile)
  if (fingerprints.length) return fingerprints
  const why = missing ? 'is missing' : 'holds no public key, and none lies beside it'
  throw new SshError('SSH_KEY_FILE_NOT_FOUND', `the identity file ${identityFile} ${why}`)
}
