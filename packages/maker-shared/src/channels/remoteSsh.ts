import type { TransferProgress } from '../deviceLink/transfers'
import type {
  GeneratedSshKey,
  HostKeyMismatch,
  LocalSshKey,
  RemoteFolder,
  RemoteHostInput,
  RemoteHostList,
  RemoteHostPreferences,
  RemoteHostView,
  RemotePathStatus,
  SshAgentFailure,
} from '../remoteHosts/hosts'
import type { HostInstall } from '../remoteHosts/install'
import { push, request } from './define'

/** The computers that the user reaches by SSH, and the keys for them. */
export const remoteSshChannels = {
  remoteSsh: {
    /** Reads the user's SSH configuration anew. */
    listHosts: request<() => RemoteHostList>('remote-ssh:list-hosts'),
    addHost: request<(id: string, host: RemoteHostInput) => RemoteHostList>('remote-ssh:add-host'),
    updateHost: request<(id: string, host: RemoteHostInput) => RemoteHostList>('remote-ssh:update-host'),
    removeHost: request<(id: string) => RemoteHostList>('remote-ssh:remove-host'),
    setPreferences:
      request<(id: string, wishes: RemoteHostPreferences) => RemoteHostList>('remote-ssh:set-preferences'),
    connect: request<(id: string) => void>('remote-ssh:connect'),
    disconnect: request<(id: string) => void>('remote-ssh:disconnect'),
    /** The user has seen both keys and takes the new one. */
    trustHostKey: request<(id: string, seen: HostKeyMismatch) => void>('remote-ssh:trust-host-key'),
    onHostChanged: push<RemoteHostView>('remote-ssh:host-changed'),
    /** Agents are installed on a host by themselves, once a session needs them there. */
    onInstall: push<HostInstall>('remote-ssh:install'),
    /** The last one on a host. Empty where the app has installed nothing since its start. */
    readInstallLog: request<(id: string) => readonly string[]>('remote-ssh:read-install-log'),
    listKeys: request<() => readonly LocalSshKey[]>('remote-ssh:list-keys'),
    generateKey: request<(name: string, passphrase: string) => GeneratedSshKey>('remote-ssh:generate-key'),
    /** Null once the agent holds it. */
    addKeyToAgent:
      request<(privateKeyPath: string, passphrase: string) => SshAgentFailure | null>('remote-ssh:add-key-to-agent'),
  },
}

/** The files on a host, as its user there sees them. "~" is that user's home. A host is connected first. */
export const remoteSshFileChannels = {
  remoteSsh: {
    listRemoteDir: request<(id: string, path: string) => RemoteFolder>('remote-ssh:list-remote-dir'),
    statRemotePath: request<(id: string, path: string) => RemotePathStatus>('remote-ssh:stat-remote-path'),
    /** With the folders above it. */
    mkdirPRemote: request<(id: string, path: string) => { readonly resolvedPath: string }>('remote-ssh:mkdir-p-remote'),
    downloads: {
      /** Asks where to. Null when the user has changed their mind. */
      save: request<(transferId: string, id: string, path: string) => { readonly path: string | null }>(
        'remote-ssh:save-file',
      ),
      cancel: request<(transferId: string) => void>('remote-ssh:cancel-save'),
      onProgress: push<TransferProgress>('remote-ssh:save-progress'),
    },
  },
}
