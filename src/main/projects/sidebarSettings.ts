/*
 * Keeps how the sidebar is arranged, in a settings file of the owner, and answers the requests of
 * the windows about it. Changes go through change, which updates the stored value in one step and
 * then pushes the whole result. Input from a window is checked first and refused with an error,
 * whereas normalize quietly drops what does not fit. Keys are kept as they are spelled but
 * compared by their comparison key.
 */
import { type PinnedMutation, type SidebarSettings, sidebarOrderChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { normalizeProjectKey, projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import { isRecord } from '@marnu/maker-shared/records'
import type { Accounts } from '../accounts'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { MAX_ENTRIES, MAX_KEY_CHARS, MAX_SETTINGS_BYTES } from './limits'
import { applyPinnedMutation } from './pinnedOrder'

export interface SidebarSettingsOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly accounts: Pick<Accounts, 'ownerScopedUserDataPath' | 'activeOwnerScopeKey'>
}

const DEFAULTS: SidebarSettings = {
  pinnedOrder: [],
  registeredProjectKeys: [],
  hiddenProjectKeys: [],
  projectOrder: 'activity',
  manualProjectOrder: [],
}

/** Keeps for each owner what is pinned, hidden and in which order projects stand. */
export function createSidebarSettings({ router, captureOwner, accounts }: SidebarSettingsOptions) {
  const store = createOverrideSettingsFile<SidebarSettings>({
    // A function and not a fixed path, since another owner may become active while the store lives
    // on.
    filePath: () => accounts.ownerScopedUserDataPath('sidebar-settings.json'),
    defaults: DEFAULTS,
    normalize,
    log: createLogger('settings'),
    label: 'sidebar',
    scopeKey: accounts.activeOwnerScopeKey,
    maxBytes: MAX_SETTINGS_BYTES,
    preserveUnreadableFile: true,
    logLoadedValue: false,
    logReadErrorDetails: false,
  })

  // The owner is captured before the write is awaited, so the push goes to whoever asked, even if
  // another has taken over by then. The update must work from the settings it is handed, not from
  // ones read earlier, or changes made at once would undo each other. If it fails, nothing is
  // pushed.
  async function change(update: (now: SidebarSettings) => Partial<SidebarSettings>): Promise<SidebarSettings> {
    const owner = captureOwner()
    const settings = await store.updateAtomic(({ value }) => update(value))
    owner.push(sidebarOrderChannels.sidebarSettings.onChanged, settings)
    return settings
  }
  /** Lets a project stand in the sidebar, also one that was removed from there. */
  const register = (key: string) =>
    change(({ registeredProjectKeys, hiddenProjectKeys }) => ({
      registeredProjectKeys: [key, ...without(registeredProjectKeys, key)],
      hiddenProjectKeys: without(hiddenProjectKeys, key),
    }))

  const stop = router.serve(sidebarOrderChannels.sidebarSettings, {
    loadSnapshot() {
      store.invalidateIfChanged()
      return store.read()
    },
    savePinnedOrder(_caller, value) {
      // The check runs before change is called, so a bad request leaves the file alone and tells
      // nobody.
      const mutation = requirePinnedMutation(value)
      return change(({ pinnedOrder }) => ({ pinnedOrder: applyPinnedMutation(pinnedOrder, mutation) }))
    },
    setProjectHidden(_caller, value, isHidden) {
      const [key, hides] = [requireProjectKey(value), requireBoolean(isHidden, 'isHidden')]
      return change(({ hiddenProjectKeys }) => {
        // The key is taken out in either case, so hiding twice does not list it twice. From a, b,
        // hiding a gives b, a, and showing it again gives b.
        const others = without(hiddenProjectKeys, key)
        return { hiddenProjectKeys: hides ? [...others, key] : others }
      })
    },
    applySidebarProjectOrder(_caller, value) {
      const order = requireObject(value, 'order')
      const projectOrder = requireEnum(order.projectOrder, ['activity', 'custom'], 'projectOrder')
      // These keys are checked as strings and no more; normalize brings them to their usual form,
      // so /work/c is kept as local:/work/c. The list replaces the old one whole, unlike the
      // pinned order, which merges.
      const manualProjectOrder = requireKeys(order.manualProjectOrder)
      return change(() => ({ projectOrder, manualProjectOrder }))
    },
  })
  return { read: store.read, register, dispose: stop }
}

/**
 * Besides checking, this gives the normalized key: /work/a/ becomes local:/work/a.
 */
export function requireProjectKey(value: unknown): string {
  const key = normalizeProjectKey(requireString(value, 'projectKey', { maxLength: MAX_KEY_CHARS }))
  return key ?? throwIpcError('INVALID_PARAMS', 'invalid sidebar project key')
}

/**
 * Removes the key in all its spellings, and leaves the order of the others as it was.
 */
const without = (keys: readonly string[], key: string) =>
  keys.filter((other) => projectKeyComparisonKey(other) !== projectKeyComparisonKey(key))

function requirePinnedMutation(value: unknown): PinnedMutation {
  // A value that is no object becomes an empty one, so it ends in the same error as an unknown
  // kind.
  const given = isRecord(value) ? value : {}
  if (given.kind === 'promote' || given.kind === 'remove') {
    // The mutation is built anew from the checked fields, so whatever else the caller sent goes no
    // further.
    return { kind: given.kind, entryId: requireString(given.entryId, 'entryId', { maxLength: MAX_KEY_CHARS }) }
  }
  if (given.kind !== 'reorder') throwIpcError('INVALID_PARAMS', 'invalid sidebar pinned mutation')
  return { kind: 'reorder', baseOrder: requireKeys(given.baseOrder), order: requireKeys(given.order) }
}

function requireKeys(value: unknown): readonly string[] {
  // The length is checked before the entries are read, so an oversized list costs no more than
  // this line.
  if (!Array.isArray(value) || value.length > MAX_ENTRIES) throwIpcError('INVALID_PARAMS', 'an order is a list of keys')
  return value.map((key: unknown) => requireString(key, 'key', { maxLength: MAX_KEY_CHARS }))
}

/**
 * A broken field falls back to an empty list, or to activity for the project order, without
 * touching the other fields.
 */
function normalize(value: unknown): SidebarSettings {
  const given = isRecord(value) ? value : {}
  return {
    pinnedOrder: distinct(given.pinnedOrder, (entry) => (typeof entry === 'string' ? entry : null)),
    registeredProjectKeys: distinct(given.registeredProjectKeys, normalizeProjectKey),
    hiddenProjectKeys: distinct(given.hiddenProjectKeys, normalizeProjectKey),
    projectOrder: given.projectOrder === 'custom' ? 'custom' : 'activity',
    manualProjectOrder: distinct(given.manualProjectOrder, normalizeProjectKey),
  }
}

/** Each project once, in the first of its spellings. */
function distinct(list: unknown, read: (entry: unknown) => string | null): readonly string[] {
  // A Map keeps the order of insertion, so the result follows the list. Given local:C:/Web and
  // then local:c:/web, it keeps the first and skips the second.
  const kept = new Map<string, string>()
  for (const entry of Array.isArray(list) ? list : []) {
    const key = read(entry)
    // An unreadable or overlong entry is skipped and the loop goes on. Once the list is full, the
    // entries towards its end are the ones that go.
    if (key === null || key.length > MAX_KEY_CHARS || kept.size >= MAX_ENTRIES) continue
    const identity = projectKeyComparisonKey(key)
    if (!kept.has(identity)) kept.set(identity, key)
  }
  return [...kept.values()]
}
