import type { Duplex } from 'node:stream'
import type { HostKeyMismatch } from '@marnu/maker-shared/remoteHosts/hosts'
import ssh2, { type Client, type ServerHostKeyAlgorithm } from 'ssh2'
import { errorText } from '../../foundation/errorCode'
import type { SshHostConfig } from '../types'
import { authFailureHint, findCredentials } from './authentication'
import { isAuthFailure, SshError } from './errors'
import { fingerprintOfHost, type HostKey, type HostKeys, hostKeyName, readHostKey, sameKey } from './hostKeys'
import { CONNECT_LIMIT_MS, KEEPALIVE_COUNT, KEEPALIVE_MS } from './limits'

/** The key of a host that nobody has seen yet. */
export interface FirstKey {
  readonly host: string
  readonly fingerprint: string
}

export interface LoginOptions {
  readonly hostKeys: HostKeys
  /** Missing: nobody is there to look at the key, and a host that isn't known is refused. */
  readonly confirmFirstKey?: ((key: FirstKey) => Promise<boolean>) | undefined
  /** A stream to the host where it is reached through another one. */
  readonly openWay: (config: SshHostConfig) => Promise<Duplex | undefined>
  readonly onAuthenticating: () => void
}

/** The host has shown another key than the one on record. */
export class HostKeyError extends SshError {
  readonly mismatch: HostKeyMismatch
  readonly presented: HostKey
  constructor(host: string, known: HostKey, presented: HostKey) {
    super('SSH_HOST_KEY_MISMATCH', `the key of ${host} isn't the one that it had before`)
    this.mismatch = { host, trusted: fingerprintOfHost(known), presented: fingerprintOfHost(presented) }
    this.presented = presented
  }
}

/** One login. Its connection is ready when this resolves. */
export async function logIn(config: SshHostConfig, options: LoginOptions): Promise<Client> {
  const { hostKeys, confirmFirstKey } = options
  const name = hostKeyName(config)
  const credentials = await findCredentials(config)
  for (let isFirst = true; ; isFirst = false) {
    const { keys, revoked } = await hostKeys.find(name)
    let presented: HostKey | undefined
    const connected = await connect(config, options, {
      ...credentials,
      // Each server shows the key that it likes best, which can be another one than the known one.
      algorithms: { serverHostKey: algorithmsFor(keys) },
      hostVerifier(bytes: Buffer) {
        const shown = readHostKey(bytes)
        presented = shown
        return keys.some((key) => sameKey(key, shown)) && !revoked.some((key) => sameKey(key, shown))
      },
    }).catch((error: unknown) => {
      if (!presented || !/Host denied/.test(errorText(error))) throw explain(error, config)
      return presented
    })
    if (connected instanceof ssh2.Client) return connected
    const [known] = keys
    if (known) throw new HostKeyError(name, known, connected)
    if (revoked.some((key) => sameKey(key, connected))) {
      throw new SshError('SSH_CONNECT_FAILED', `the key of ${name} was revoked`)
    }
    const fingerprint = fingerprintOfHost(connected)
    const isAllowed = isFirst && (await confirmFirstKey?.({ host: name, fingerprint }))
    if (!isAllowed) {
      throw new SshError('SSH_CONNECT_FAILED', `the key of ${name} isn't known yet, and nobody has allowed it`)
    }
    hostKeys.trust(name, connected)
  }
}

function explain(error: unknown, config: SshHostConfig): unknown {
  const { level } = error as { readonly level?: unknown }
  const isRefused = level === 'client-authentication' || isAuthFailure(errorText(error))
  return isRefused ? new SshError('SSH_AUTH_FAILED', authFailureHint(config), { cause: error }) : error
}

const ALGORITHMS: readonly (readonly [string, readonly ServerHostKeyAlgorithm[]])[] = [
  ['ssh-ed25519', ['ssh-ed25519']],
  ['ecdsa-sha2-nistp256', ['ecdsa-sha2-nistp256']],
  ['ecdsa-sha2-nistp384', ['ecdsa-sha2-nistp384']],
  ['ecdsa-sha2-nistp521', ['ecdsa-sha2-nistp521']],
  ['ssh-rsa', ['rsa-sha2-512', 'rsa-sha2-256', 'ssh-rsa']],
]

function algorithmsFor(known: readonly HostKey[]): ServerHostKeyAlgorithm[] {
  const isKnown = ([type]: (typeof ALGORITHMS)[number]) => known.some((key) => key.type === type)
  const ordered = [...ALGORITHMS.filter(isKnown), ...ALGORITHMS.filter((entry) => !isKnown(entry))]
  return ordered.flatMap(([, algorithms]) => algorithms)
}

async function connect(
  config: SshHostConfig,
  { openWay, onAuthenticating }: LoginOptions,
  settings: ssh2.ConnectConfig,
): Promise<Client> {
  const { hostname: host, port, user: username } = config
  const sock = await openWay(config)
  const client = new ssh2.Client()
  return new Promise((resolve, reject) => {
    const fail = (error: Error) => {
      // What else it says while it ends is no news.
      client.on('error', () => undefined).destroy()
      reject(error)
    }
    client
      .once('ready', () => {
        client.off('error', fail)
        // Else everything that is sent in small pieces waits for the answer to the last one.
        client.setNoDelay(true)
        resolve(client)
      })
      .once('error', fail)
      .once('close', () => reject(new Error('the connection was closed before anybody was logged in')))
      .once('handshake', onAuthenticating)
    try {
      client.connect({
        ...(sock ? { sock } : { host, port }),
        username,
        readyTimeout: CONNECT_LIMIT_MS,
        keepaliveInterval: KEEPALIVE_MS,
        keepaliveCountMax: KEEPALIVE_COUNT,
        ...settings,
      })
    } catch (error) {
      fail(error as Error)
    }
  })
}
