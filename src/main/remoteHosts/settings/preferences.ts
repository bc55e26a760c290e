/*
 * Keeps the user's wishes for each host in one settings file, keyed by host id. What is loaded and
 * what `patch` merges both pass through `normalize`, so readers get trimmed names and real
 * booleans. A host without an entry reads as `NONE`.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { type AgentProxy, normalizeAgentProxy } from '@marnu/maker-shared/remoteHosts/agentProxy'
import type { RemoteHostPreferences } from '@marnu/maker-shared/remoteHosts/hosts'
import { errorText } from '../../foundation/errorCode'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import { hostPreferencesFile } from '../inUse'

export interface HostPreferences {
  readonly displayName?: string
  readonly autoConnect: boolean
  readonly agentProxy?: AgentProxy
}

/** What the user wishes for each host on this computer, whatever the SSH configuration says of it. */
export interface HostPreferenceStore {
  of(hostId: string): HostPreferences
  readonly autoConnecting: () => readonly string[]
  patch(hostId: string, patch: RemoteHostPreferences): void
  forget(hostId: string): void
  /** The user works with this host. True when that is new. */
  noteUse(hostId: string): boolean
}

type Stored = Readonly<Record<string, HostPreferences | undefined>>

/**
 * Serves twice: as the answer for an unknown host, and as the entry by which `noteUse` remembers a
 * host without any wishes.
 */
const NONE: HostPreferences = { autoConnect: false }

export function createHostPreferences(userDataDir: string, log: Logger): HostPreferenceStore {
  const file = createOverrideSettingsFile<Stored>({
    filePath: () => hostPreferencesFile(userDataDir),
    defaults: {},
    normalize: normalizeAll,
    log,
    label: 'ssh host prefs',
    logLoadedValue: false,
  })
  // A host can be called like something that every object has.
  const of = (hostId: string) => {
    const all = file.read()
    // For a host called `constructor`, a plain lookup in an empty store would find the function
    // that objects inherit.
    return (Object.hasOwn(all, hostId) ? all[hostId] : undefined) ?? NONE
  }
  return {
    of,
    autoConnecting: () =>
      Object.entries(file.read()).flatMap(([hostId, preferences]) => (preferences?.autoConnect ? [hostId] : [])),
    patch(hostId, patch) {
      try {
        // Fields missing from the patch keep their value. `null` for the proxy or a blank name
        // overrides the old value, and `normalize` then drops the field.
        file.write(hostId, normalize({ ...of(hostId), ...patch }))
      } catch (error) {
        log.error('SSH host local preferences could not be saved', { hostId, error: errorText(error) })
        throwIpcError(
          'SSH_HOST_PREFS_WRITE_FAILED',
          'The SSH host remains available, but local display-name or Agent Proxy preferences were not saved.',
        )
      }
    },
    forget(hostId) {
      file.write(hostId, undefined)
    },
    noteUse(hostId) {
      // Any entry counts, also one that `patch` has made, so the answer is true at most once until
      // the host is forgotten.
      if (Object.hasOwn(file.read(), hostId)) return false
      file.write(hostId, NONE)
      return true
    },
  }
}

/**
 * A malformed entry is dropped alone; its neighbours stay.
 */
const normalizeAll = (stored: unknown): Stored =>
  Object.fromEntries(
    Object.entries(isRecord(stored) ? stored : {}).flatMap(([hostId, one]) =>
      isRecord(one) ? [[hostId, normalize(one)]] : [],
    ),
  )

function normalize({ displayName, autoConnect, agentProxy }: Readonly<Record<string, unknown>>): HostPreferences {
  const name = textOf(displayName)?.trim()
  const proxy = normalizeAgentProxy(agentProxy)
  // Only a literal `true` turns `autoConnect` on: `'true'` and `1` become false.
  return { ...(name && { displayName: name }), autoConnect: autoConnect === true, ...(proxy && { agentProxy: proxy }) }
}
