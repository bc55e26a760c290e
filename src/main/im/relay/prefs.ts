/*
 * Keeps what was chosen per folder for one service and brings it in line with the relay. A choice
 * is stored at once with a dirtyPatch, then sent; when the relay answers, the patch is dropped.
 * The rows live in the settings, shared by all services, so each write must carry over the rows of
 * the others. Lists from the relay come in through takeIn, which lets unsent choices win.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { isRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { PrefsPatch, WorkspacePrefs } from '@marnu/slack-hook-protocol/bindings'
import { PREFS_PATCH_FIELDS, RELAY_PROVIDERS, type RelayProvider } from '@marnu/slack-hook-protocol/values'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { RelayConnection } from './connection'
import { HOOK_WORKSPACE_ALIAS_RE, type RelaySettingsStore } from './settings'

const HOOK_WORKSPACE_PREFS_MAX_ENTRIES = 500
const MAX_VALUE_CHARS = 128

/** With what the tasks of one service begin in a folder. The relay has the same, but for what was chosen here since. */
export interface WorkspacePrefRow extends WorkspacePrefs {
  readonly channel: RelayProvider
  readonly teamId: string | null
  /** Rises with each choice made here. */
  readonly rev: number
  /** What was chosen here and the relay has not confirmed. */
  readonly dirtyPatch?: PrefsPatch
}

type Key = Pick<WorkspacePrefRow, 'channel' | 'teamId' | 'workspace'>

const isSame = (one: Key, other: Key) =>
  one.channel === other.channel && one.teamId === other.teamId && one.workspace === other.workspace
/**
 * Such a row says no more than a missing one, so noteMirrored drops it.
 */
const isBlank = (row: WorkspacePrefRow) => PREFS_PATCH_FIELDS.every((name) => row[name] === null)

interface PrefsDeps {
  readonly provider: RelayProvider
  readonly settings: RelaySettingsStore
  readonly connection: () => RelayConnection | undefined
  readonly log: Logger
}

export function createWorkspacePrefs({ provider: channel, settings, connection, log }: PrefsDeps) {
  const keep = (prefs: readonly WorkspacePrefRow[]) => settings.change({ prefs })
  const find = (key: Key) => settings.get().prefs.find((row) => isSame(row, key))

  /** The relay has what was chosen, unless something else was chosen meanwhile. */
  function noteMirrored({ dirtyPatch: _, ...sent }: WorkspacePrefRow): void {
    // An answer can come late: if rev 1 was sent and a second choice made it 2, the stored row
    // keeps its dirtyPatch, which holds both choices, until rev 2 is answered.
    if (find(sent)?.rev !== sent.rev) return
    const others = settings.get().prefs.filter((row) => !isSame(row, sent))
    keep(isBlank(sent) ? others : [...others, sent])
  }

  // Sends the fields of dirtyPatch, not the whole row. A return without a connection or binding,
  // like a failed ask, skips noteMirrored, so the row stays dirty for the next tellAll.
  async function tell(row: WorkspacePrefRow): Promise<void> {
    const { workspace, teamId, dirtyPatch = {} } = row
    const relay = connection()
    if (!relay) return
    if (channel === 'slack') {
      await relay.ask('prefs.set', (requestId) => ({
        ...{ requestId, workspace, ...dirtyPatch },
        ...(teamId !== null && { teamId }),
      }))
    } else {
      const bindingId = settings.get().bindings[channel]?.bindingId
      if (!bindingId) return
      await relay.ask('provider.prefs.set', (requestId) => ({
        ...{ requestId, provider: channel, bindingId, scopeId: null, workspace, ...dirtyPatch },
      }))
    }
    noteMirrored(row)
  }

  /** What could not be told goes with the next connection. */
  function tellAll(): void {
    for (const row of settings.get().prefs) {
      if (row.channel !== channel || !row.dirtyPatch) continue
      tell(row).catch((error) => log.info('the relay does not know a choice yet', { channel, error: errorText(error) }))
    }
  }

  return {
    tellAll,
    choose(workspace: string, patch: PrefsPatch): void {
      const key = { channel, teamId: null, workspace }
      const before = find(key) ?? { ...BLANK, ...key, rev: 0 }
      // Patches add up: model chosen at rev 1 and effort at rev 2 leave both in dirtyPatch, so the
      // second message also covers a first one that failed.
      const next = { ...before, ...patch, rev: before.rev + 1, dirtyPatch: { ...before.dirtyPatch, ...patch } }
      keep([...settings.get().prefs.filter((row) => !isSame(row, key)), next])
      tellAll()
    },
    /** What the relay has now. What was chosen here and not told yet holds over it. */
    takeIn(told: readonly unknown[]): void {
      // The told list replaces the rows of this channel: a row without a dirtyPatch that the relay
      // no longer names is gone.
      const known = settings.get().prefs
      const fromRelay = told.flatMap((entry) => readPrefRow({ ...recordOf(entry), channel, rev: 0 }) ?? [])
      const changed = known.flatMap((row) => {
        if (row.channel !== channel || !row.dirtyPatch) return []
        // Order matters, as later spreads win. With effort 'high' unsent, and model 'b' and effort
        // 'low' told, the row ends as 'b' and 'high'. If the relay has no such row, BLANK clears
        // the old values and the patch alone remains. The rev is kept, so an answer under way
        // still matches.
        return [{ ...row, ...BLANK, ...valuesOf(fromRelay.find((other) => isSame(row, other))), ...row.dirtyPatch }]
      })
      const rows = [
        ...known.filter((row) => row.channel !== channel),
        ...changed,
        ...fromRelay.filter((row) => !changed.some((other) => isSame(row, other))),
      ]
      // The count includes the rows of other services. Above 500 nothing is stored and the old
      // rows stay.
      if (rows.length > HOOK_WORKSPACE_PREFS_MAX_ENTRIES) {
        log.warn('the relay tells too many choices', { channel, count: rows.length })
      } else keep(rows)
    },
    of: (workspace: string): PrefsPatch => valuesOf(find({ channel, teamId: null, workspace })),
  }
}

export type WorkspacePrefsOf = ReturnType<typeof createWorkspacePrefs>

const BLANK = { model: null, effort: null, agentKind: null, permissionMode: null }

const valuesOf = (row: WorkspacePrefRow | undefined): PrefsPatch =>
  row ? Object.fromEntries(PREFS_PATCH_FIELDS.map((name) => [name, row[name]])) : {}

/** Nothing for what breaks the form, in the file or in what the relay tells. */
export function readPrefRow(stored: unknown): WorkspacePrefRow | undefined {
  const { channel: service, teamId = null, workspace, rev = 0, dirtyPatch, ...values } = recordOf(stored)
  const channel = RELAY_PROVIDERS.find((known) => known === service)
  const isTeam = teamId === null || (typeof teamId === 'string' && /^.{1,64}$/.test(teamId))
  if (!channel || !isTeam || typeof workspace !== 'string' || !HOOK_WORKSPACE_ALIAS_RE.test(workspace)) {
    return undefined
  }
  // A bad value costs its field and not the row: 129 characters or an unknown agentKind become
  // null.
  const read = (name: (typeof PREFS_PATCH_FIELDS)[number], given: unknown) => {
    const value = textOf(given)
    if (!value || value.length > MAX_VALUE_CHARS) return null
    return name !== 'agentKind' || AGENT_KINDS.some((kind) => kind === value) ? value : null
  }
  // Fields absent from the patch must stay absent. Null there means a choice that was cleared, and
  // it would override what the relay tells.
  const patch = isRecord(dirtyPatch)
    ? Object.fromEntries(
        PREFS_PATCH_FIELDS.filter((name) => Object.hasOwn(dirtyPatch, name)).map((name) => [
          name,
          read(name, dirtyPatch[name]),
        ]),
      )
    : undefined
  return {
    ...{ channel, workspace, teamId: teamId as string | null, rev: Number.isSafeInteger(rev) ? Number(rev) : 0 },
    ...BLANK,
    ...Object.fromEntries(PREFS_PATCH_FIELDS.map((name) => [name, read(name, values[name])])),
    ...(patch && { dirtyPatch: patch }),
  }
}
