/*
 * Answers the requests by which pages list, add, change, remove and connect SSH hosts, and pushes
 * a new view of a host when its status or its proxy changes. Handlers that change the
 * configuration read it first, check the request against it, write, and return the whole list.
 * That list comes from a new read which also refreshes the pool, so the answer shows the
 * configuration after the write. Preferences take a shorter way: they are stored apart and never
 * touch the SSH configuration.
 */
import { isDeepStrictEqual } from 'node:util'
import { remoteSshChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { HostKeyMismatch, RemoteHostList } from '@marnu/maker-shared/remoteHosts/hosts'
import { requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import type { HostConfigs } from '../config'
import type { HostKeyChange } from '../connection/pool'
import type { LocalKeys } from '../keys'
import type { HostSnapshot, SshHostConfig, SshPool } from '../types'
import type { AgentProxies } from './agentProxies'
import { startAutoConnectHostsBackground } from './autoConnect'
import { readLatestSshConfigOrThrow, throwManagedConfigWriteError } from './configErrors'
import { readHostId, readHostInput, readPreferences } from './hostInput'
import { assertHostHasNoSessionReferences } from './hostUse'
import { toHostView } from './hostViews'
import type { HostPreferenceStore } from './preferences'

export { createAgentProxies } from './agentProxies'
export { createHostPreferences, type HostPreferenceStore } from './preferences'

const MAX_PASSPHRASE_LENGTH = 1000

export interface HostSettingsOptions {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly captureOwner: CaptureOwner
  readonly configs: HostConfigs
  readonly keys: LocalKeys
  readonly preferences: HostPreferenceStore
  readonly pool: SshPool
  readonly confirmHostKeyChange: (change: HostKeyChange) => Promise<boolean>
  readonly proxies: AgentProxies
  readonly installLogOf: (hostId: string) => readonly string[]
  /** The first connection to a host: from now on the app shows where hosts are found. */
  readonly onUsed: () => void
  readonly log: Logger
}

/** The hosts in the settings: listed, added, changed, connected. */
export function serveHostSettings(options: HostSettingsOptions) {
  const { router, captureOwner, configs, keys, preferences, pool, proxies, log } = options
  // Preferences and tunnel state are looked up at each call, so a view made after a change shows
  // the change.
  const viewOf = (snapshot: HostSnapshot) =>
    toHostView(snapshot, preferences.of(snapshot.config.id), proxies.stateOf(snapshot.config.id))

  async function list(): Promise<RemoteHostList> {
    const { hosts, warnings, diagnostic } = await configs.read()
    // The pool gets the hosts just read and must have them before `pool.list()`, or a host added a
    // moment ago would be missing from the answer.
    await pool.refresh(hosts)
    return { hosts: pool.list().map(viewOf), warnings, ...(diagnostic && { problem: diagnostic }) }
  }

  function tell(hostId: string): void {
    const host = pool.get(hostId)
    // A status or proxy change can concern a host that the pool no longer has; then there is
    // nothing to show and nothing is pushed.
    if (host) router.push(remoteSshChannels.remoteSsh.onHostChanged, viewOf(host.snapshot()))
  }

  /** A host that the settings may change, as the configuration has it now. */
  async function readManaged(hostId: string) {
    // Host and token come from the same read, so the later write carries the token of the
    // configuration that was checked.
    const { hosts, writeToken } = await readLatestSshConfigOrThrow(configs, log)
    const host = hosts.find(({ id }) => id === hostId)
    if (!host) return throwIpcError('SSH_HOST_NOT_FOUND', `unknown ssh host: ${hostId}`)
    if (!host.managedByMarnu) throwIpcError('PERMISSION_DENIED', 'this host stands in a file of the user')
    return { host, writeToken }
  }

  // Only the write itself belongs in `work`. Checks stay outside, so that their own codes, such as
  // `ALREADY_EXISTS`, reach the page unchanged.
  const write = (action: string, work: () => Promise<unknown>) =>
    work().catch((error) => throwManagedConfigWriteError(action, error, log))

  const stopListening = pool.onStatus(({ config, status }) => {
    // `noteUse` stores an entry, so it must be asked only once the host is ready: a failed attempt
    // does not count as use.
    if (status === 'ready' && preferences.noteUse(config.id)) options.onUsed()
    tell(config.id)
  })
  const stopProxyNews = proxies.onChanged(tell)
  const stopServing = router.serve(remoteSshChannels, {
    remoteSsh: {
      listHosts: list,
      async addHost(_caller, id, input) {
        const host = readHostInput(id, input)
        const { hosts } = await readLatestSshConfigOrThrow(configs, log)
        // The comparison covers hosts from the user's own files too, not just those the app
        // manages.
        if (hosts.some((other) => other.id === host.id)) {
          throwIpcError('ALREADY_EXISTS', 'The SSH configuration already has a host of this name.')
        }
        await write('add', () => configs.add(host))
        return list()
      },
      async updateHost(_caller, id, input) {
        const { host: present, writeToken } = await readManaged(readHostId(id))
        const host = readHostInput(id, input, present)
        // Decided before the write, while both versions are at hand. Port 22 changed to 2222 leads
        // elsewhere; a new identity file does not.
        const leadsElsewhere = isOtherMachine(present, host)
        // Has to precede the write: a refusal must leave the configuration as it was.
        if (leadsElsewhere) await assertHostHasNoSessionReferences(host.id, '修改', captureOwner, log)
        await write('update', () => configs.update(host, writeToken))
        // An open connection still goes to the old machine, so it is dropped once the new address
        // is stored. Changes that keep the machine keep the connection.
        if (leadsElsewhere) await pool.get(host.id)?.disconnect()
        return list()
      },
      async removeHost(_caller, id) {
        const { host, writeToken } = await readManaged(readHostId(id))
        await assertHostHasNoSessionReferences(host.id, '删除', captureOwner, log)
        await write('remove', () => configs.remove(host.id, writeToken))
        await pool.get(host.id)?.disconnect()
        // The wishes go before `proxies.apply`, which then runs when the store has no proxy for
        // this host any more.
        preferences.forget(host.id)
        await proxies.apply(host.id)
        return list()
      },
      async setPreferences(_caller, id, wishes) {
        const hostId = readHostId(id)
        // The pool is asked, not `readManaged`: hosts from the user's own files can have
        // preferences as well.
        if (!pool.get(hostId)) throwIpcError('SSH_HOST_NOT_FOUND', `unknown ssh host: ${hostId}`)
        // `patch` throws when the file can't be saved, and then the proxy is not applied either.
        preferences.patch(hostId, readPreferences(wishes))
        await proxies.apply(hostId)
        return list()
      },
      async connect(_caller, id) {
        await pool.connect(readHostId(id))
      },
      disconnect: async (_caller, id) => pool.get(readHostId(id))?.disconnect(),
      async trustHostKey(caller, id, seen) {
        const confirmed = readMismatch(seen)
        const isTrusted = await options.confirmHostKeyChange({
          hostId: readHostId(id),
          // The user agreed to one particular change. If he saw key B and the host has meanwhile
          // presented key C, the two differ and the answer is no.
          confirm: async (shown) => isDeepStrictEqual(shown, confirmed),
          // A caller that is not a window counts as gone.
          isWindowAlive: () => caller.kind === 'window' && caller.window.isAlive(),
        })
        if (!isTrusted) throwIpcError('SSH_HOST_KEY_MISMATCH', 'Reconnect to obtain the current host key.')
      },
      readInstallLog: (_caller, id) => options.installLogOf(readHostId(id)),
      listKeys: () => keys.list(),
      async generateKey(_caller, name, passphrase) {
        const wish = {
          name: requireString(name, 'name', { allowEmpty: true, maxLength: 100 }),
          passphrase: readPassphrase(passphrase),
        }
        // The arguments are read before this, so a bad name or passphrase keeps its own code
        // instead of becoming `INTERNAL`.
        try {
          return await keys.generate(wish)
        } catch (error) {
          log.warn('no SSH key was made', { error: errorText(error) })
          return throwIpcError('INTERNAL', errorText(error))
        }
      },
      async addKeyToAgent(_caller, file, passphrase) {
        const wanted = requireString(file, 'privateKeyPath')
        const secret = readPassphrase(passphrase)
        // The path from the page only selects among the keys that `keys.list()` finds. Any other
        // path, even of an existing file, ends as `no_such_file`, which is an answer and not an
        // error.
        const key = (await keys.list()).find(({ privateKeyPath }) => privateKeyPath === wanted)
        return key ? keys.addToAgent(key.privateKeyPath, secret) : { reason: 'no_such_file', hint: '' }
      },
    },
  })
  return {
    tell,
    /** Nobody waits for it: a host can be away for long. */
    connectWanted() {
      // The caller gets no promise, so a rejection has to be caught here or it would go unhandled.
      startAutoConnectHostsBackground(preferences, pool, log).catch((error) => {
        log.warn('autoConnect: the hosts are not known', { error: errorText(error) })
      })
    },
    // Ends the subscriptions and the serving only; the pool and its connections stay as they are.
    dispose() {
      stopListening()
      stopProxyNews()
      stopServing()
    },
  }
}

const isOtherMachine = (before: SshHostConfig, after: Pick<SshHostConfig, 'hostname' | 'port' | 'user'>) =>
  before.hostname !== after.hostname || before.port !== after.port || before.user !== after.user

function readPassphrase(value: unknown): string {
  const text = requireString(value, 'passphrase', { allowEmpty: true, maxLength: MAX_PASSPHRASE_LENGTH })
  // OpenSSH takes the first line alone.
  return /[\r\n\0]/.test(text) ? throwIpcError('INVALID_PARAMS', 'a passphrase has one line') : text
}

/**
 * Builds the object anew from three fields, so that extra properties from the page can't upset the
 * deep comparison in `trustHostKey`. `trusted` may be empty, the others may not.
 */
function readMismatch(value: unknown): HostKeyMismatch {
  const { host, trusted, presented } = requireObject(value, 'seen')
  return {
    host: requireString(host, 'host'),
    trusted: requireString(trusted, 'trusted', { allowEmpty: true }),
    presented: requireString(presented, 'presented'),
  }
}
