/*
 * Keeps the relay's settings in memory and in one JSON file. The file is read once when the store
 * is made; after that each change replaces the given fields and writes everything. Reading never
 * fails: each part is checked by itself, and a bad one falls back to the most closed value, such
 * as off, 'ask' or no folders. The names of folders follow one set of rules, which
 * validateWorkspaces enforces by throwing, and aliasFor makes names that fit them.
 */
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { HOOK_MODES, type HookMode } from '@marnu/maker-shared/hookControl'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { SlackBinding } from '@marnu/slack-hook-protocol/bindings'
import { RELAY_PROVIDERS, type RelayProvider } from '@marnu/slack-hook-protocol/values'
import { readPrefRow, type WorkspacePrefRow } from './prefs'

const FILE = 'chat-relay.json'
const MAX_WORKSPACES = 50
/**
 * One to 48 characters, the first of them a letter or digit, so a name can hold no slash, dot,
 * blank or capital.
 */
export const HOOK_WORKSPACE_ALIAS_RE = /^[a-z0-9][a-z0-9_-]{0,47}$/
/**
 * The first two would fit the pattern, but names are used as keys of plain objects, where these
 * already mean something.
 */
const OBJECT_META_KEYS: readonly string[] = ['constructor', 'prototype', '__proto__']
/** Stands for a conversation without a folder. */
export const HOOK_CHAT_WORKSPACE_ALIAS = 'chat'

export type Workspaces = Readonly<Record<string, string>>

/** An account of Telegram or X that was bound when the relay was last heard. */
export interface CachedBinding {
  readonly bindingId: string
  readonly principalName: string | null
  readonly scopeName: string
}

export interface RelaySettings {
  /**
   * Has an entry for each provider, unlike the partial records below, where a missing key means
   * that nothing was chosen.
   */
  readonly enabled: Readonly<Record<RelayProvider, boolean>>
  readonly workspaces: Workspaces
  readonly mode: HookMode
  readonly lifecycleAnnouncement: boolean
  /**
   * Also holds the teams that another computer has taken over, marked as displaced.
   */
  readonly slackBindings: readonly SlackBinding[]
  readonly bindings: Readonly<Partial<Record<RelayProvider, CachedBinding>>>
  /**
   * The value is the name of a folder and not its path, so it has to go when that name is removed.
   */
  readonly defaultWorkspaces: Readonly<Partial<Record<RelayProvider, string>>>
  readonly prefs: readonly WorkspacePrefRow[]
}

/** What the owner has chosen for the relay, in one small file of the owner's folder. */
export function createSettings(dir: string) {
  const file = path.join(dir, FILE)
  let current = read(file)
  return {
    get: () => current,
    // Replaces whole fields and does not merge inside them: a patch with only Slack under enabled
    // would lose the other two. Values are stored as given, so folders must have passed
    // validateWorkspaces, because a single bad one empties the whole map at the next start.
    change(patch: Partial<RelaySettings>): void {
      current = { ...current, ...patch }
      fs.mkdirSync(dir, { recursive: true })
      // Written atomically, so a crash in the middle leaves the former file and not half of a new
      // one.
      atomicWriteFileSync(file, JSON.stringify({ version: 2, ...current }))
    },
  }
}

export type RelaySettingsStore = ReturnType<typeof createSettings>

/**
 * Reads the file directly and creates nothing, so it can be asked before there is a store.
 */
export const isSetUp = (dir: string): boolean => Object.values(read(path.join(dir, FILE)).enabled).includes(true)

/** What has the wrong shape counts as not chosen. */
function read(file: string): RelaySettings {
  let text = ''
  try {
    text = fs.readFileSync(file, 'utf8')
  } catch {
    // Nothing was chosen yet.
  }
  // A file that is missing or holds no record leads to the same defaults as an empty one.
  const stored = parseJsonRecord(text) ?? {}
  const { mode, lifecycleAnnouncement, slackBindings, prefs } = stored
  const [enabled, bindings, defaults] = [stored.enabled, stored.bindings, stored.defaultWorkspaces].map(recordOf)
  // Leaves a provider out when nothing valid is stored for it. With only Telegram bound, the
  // result has the one key telegram and no others set to undefined.
  const of = <T>(readOne: (provider: RelayProvider) => T | undefined) =>
    Object.fromEntries(
      RELAY_PROVIDERS.flatMap((provider) => {
        const value = readOne(provider)
        return value === undefined ? [] : [[provider, value]]
      }),
    ) as Partial<Record<RelayProvider, T>>
  return {
    enabled: { slack: enabled?.slack === true, telegram: enabled?.telegram === true, x: enabled?.x === true },
    workspaces: readWorkspaces(stored.workspaces),
    mode: HOOK_MODES.find((known) => known === mode) ?? 'ask',
    lifecycleAnnouncement: lifecycleAnnouncement === true,
    slackBindings: (Array.isArray(slackBindings) ? slackBindings : []).flatMap((binding) => readTeam(binding) ?? []),
    bindings: of((provider) => readBinding(bindings?.[provider])),
    defaultWorkspaces: of((provider) => textOf(defaults?.[provider])),
    prefs: (Array.isArray(prefs) ? prefs : []).flatMap((row) => readPrefRow(row) ?? []),
  }
}

/**
 * One bad entry makes all of them count as not chosen. Keeping the rest would mean guessing which
 * part of a damaged file can still be relied on.
 */
function readWorkspaces(stored: unknown): Workspaces {
  try {
    return validateWorkspaces(recordOf(stored))
  } catch {
    return {} // somebody has changed the file: nothing is open by mistake
  }
}

function readTeam(stored: unknown): SlackBinding | undefined {
  const { teamId, teamName, slackUserId, slackUserName, displaced } = recordOf(stored)
  // Both ids are needed to know whose account it is. Names are only for display and may be null.
  if (!textOf(teamId) || !textOf(slackUserId)) return undefined
  return {
    ...{ teamId: String(teamId), slackUserId: String(slackUserId) },
    ...{ teamName: textOf(teamName) ?? null, slackUserName: textOf(slackUserName) ?? null },
    ...(displaced === true && { displaced }),
  }
}

function readBinding(stored: unknown): CachedBinding | undefined {
  const { bindingId, principalName, scopeName } = recordOf(stored)
  // The name of the scope is required here too, while the name of the person may be missing.
  if (!textOf(bindingId) || !textOf(scopeName)) return undefined
  return { bindingId: String(bindingId), scopeName: String(scopeName), principalName: textOf(principalName) ?? null }
}

/** The names by which chats know the folders. They never hear where these are. */
export function validateWorkspaces(workspaces: Readonly<Record<string, unknown>>): Workspaces {
  // Throws, so each check below ends the whole validation at the first entry that fails, and
  // nothing is returned in part.
  const refuse = (message: string) => throwIpcError('INVALID_PARAMS', message)
  const entries = Object.entries(workspaces)
  if (entries.length > MAX_WORKSPACES) refuse(`at most ${MAX_WORKSPACES} workspaces`)
  return Object.fromEntries(
    entries.map(([alias, folder]) => {
      if (!HOOK_WORKSPACE_ALIAS_RE.test(alias)) {
        refuse(`workspace alias "${alias}" must match ${HOOK_WORKSPACE_ALIAS_RE.source}`)
      }
      if (OBJECT_META_KEYS.includes(alias)) refuse(`workspace alias "${alias}" is reserved`)
      if (alias === HOOK_CHAT_WORKSPACE_ALIAS) {
        refuse(`workspace alias "${alias}" is reserved for the built-in chat workspace`)
      }
      const place = textOf(folder)?.trim() ?? ''
      // A relative path would depend on where the process was started. A missing folder or one
      // that is no text has become empty by now and is refused here too. Whether the folder exists
      // is not checked.
      if (!path.isAbsolute(place)) refuse(`workspace "${alias}" path must be an absolute path`)
      return [alias, place]
    }),
  )
}

/** Nothing that was chosen for it holds for another folder that gets its name later. */
export function withoutWorkspace(
  { workspaces, defaultWorkspaces, prefs }: RelaySettings,
  name: string,
): Pick<RelaySettings, 'workspaces' | 'defaultWorkspaces' | 'prefs'> {
  // Gets key and value because the name sits in different places. For 'site', { site: '/site' } is
  // matched by its key and { x: 'site' } by its value.
  const others = <T>(record: Readonly<Record<string, T>>, isOther: (key: string, value: T) => boolean) =>
    Object.fromEntries(Object.entries(record).filter(([key, value]) => isOther(key, value)))
  return {
    workspaces: others(workspaces, (alias) => alias !== name),
    defaultWorkspaces: others(defaultWorkspaces, (_, alias) => alias !== name),
    prefs: prefs.filter(({ workspace }) => workspace !== name),
  }
}

/** A name for a folder that none of the others has. */
export function aliasFor(folder: string, workspaces: Workspaces): string {
  // 'My App (2)' becomes 'my-app-2-' and then 'my-app-2'. The hyphens are trimmed after the cut,
  // since cutting at 40 can leave a new one at the end. The 40 also leave room for a number within
  // the 48 that the pattern allows.
  const plain = path
    .basename(folder)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 40)
    .replace(/^-|-$/g, '')
  // A name without any plain letter or digit, such as one in another script, leaves nothing over.
  const name = plain || 'folder'
  // Looks at own keys only, so names that every object inherits do not count as taken by a folder.
  const isFree = (alias: string) =>
    !Object.hasOwn(workspaces, alias) && alias !== HOOK_CHAT_WORKSPACE_ALIAS && !OBJECT_META_KEYS.includes(alias)
  // With 'site' taken the result is 'site-2', then 'site-3'. A folder called 'chat' gets 'chat-2'
  // even when there are no others. The loop ends because only finitely many names are taken.
  for (let count = 1; ; count++) {
    const alias = count === 1 ? name : `${name}-${count}`
    if (isFree(alias)) return alias
  }
}
