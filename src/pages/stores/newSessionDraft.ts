import {
  AGENT_KINDS,
  type AgentKind,
  fromStoredAgentKind,
  isStoredAgentKind,
  type StoredAgentKind,
  toStoredAgentKind,
} from '@marnu/maker-shared/agentKinds'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { forEachComputer } from './devices/ComputerInView'
import { ownerPreference } from './ownerPreference'

export interface AgentSelection {
  readonly model: string
  readonly providerId: string | null
  readonly permissionMode: string
}

/** A folder besides the one that the agent works in. */
export interface ExtraFolder {
  readonly path: string
  readonly isWritable: boolean
}

/** What the next session begins with: the user's last choices. An agent is a "vendor" in it, as it has been stored. */
export interface NewMakerDraft {
  readonly vendor: StoredAgentKind
  /** Null: not chosen yet. Empty: a session without a folder of the user's. */
  readonly workingDir: string | null
  /** The SSH host on which it lies, if not on this computer. */
  readonly remoteHostId: string | null
  readonly extraFolders: readonly ExtraFolder[]
  /** The id that the next session gets. The host notes under it which folders the user has opened for writing. */
  readonly sessionId: string | null
  readonly lastByVendor: Readonly<Partial<Record<StoredAgentKind, AgentSelection>>>
  /** Only a model that the user picked counts more than the catalog's proposal. */
  readonly modelChosenByVendor: Readonly<Partial<Record<StoredAgentKind, boolean>>>
}

const DEFAULT_PERMISSION_MODE = 'ask'

/** What was allowed for one task: the next one can be in a folder that others have filled. */
export const isAllowedOnce = (mode: string): boolean => rulesOfMode(mode).decides === 'nobody'

const nothingChosen: AgentSelection = {
  model: '',
  providerId: null,
  permissionMode: DEFAULT_PERMISSION_MODE,
}

export function normalizeNewMakerDraft(stored: unknown): NewMakerDraft {
  const { vendor, workingDir, remoteHostId, extraFolders, sessionId, lastByVendor, modelChosenByVendor } =
    record(stored)
  const byAgent = <T>(read: (kind: StoredAgentKind) => T | undefined) =>
    Object.fromEntries(
      AGENT_KINDS.map(toStoredAgentKind).flatMap((kind) => {
        const value = read(kind)
        return value === undefined ? [] : [[kind, value]]
      }),
    )
  return {
    vendor: isStoredAgentKind(vendor) ? vendor : 'cc',
    workingDir: typeof workingDir === 'string' ? workingDir : null,
    remoteHostId: typeof remoteHostId === 'string' ? remoteHostId : null,
    extraFolders: (Array.isArray(extraFolders) ? extraFolders : []).flatMap(readExtraFolder),
    sessionId: typeof sessionId === 'string' ? sessionId : null,
    lastByVendor: byAgent((kind) => readSelection(record(lastByVendor)[kind])),
    modelChosenByVendor: byAgent((kind) => record(modelChosenByVendor)[kind] === true || undefined),
  }
}

const record = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}

function readExtraFolder(stored: unknown): ExtraFolder[] {
  const { path, isWritable } = record(stored)
  return typeof path === 'string' ? [{ path, isWritable: isWritable === true }] : []
}

function readSelection(stored: unknown): AgentSelection | undefined {
  const { model, providerId, permissionMode } = record(stored)
  if (typeof model !== 'string') return undefined
  return {
    model,
    providerId: typeof providerId === 'string' ? providerId : null,
    permissionMode:
      typeof permissionMode === 'string' && !isAllowedOnce(permissionMode) ? permissionMode : DEFAULT_PERMISSION_MODE,
  }
}

const draftOn = forEachComputer(ownerPreference('newSessionDraft', normalizeNewMakerDraft), (deviceId) =>
  ownerPreference(`newSessionDraft.${deviceId}`, normalizeNewMakerDraft),
)

/** Each computer has its own folders, agents and models, and so one draft. */
export const newSessionDraft = (deviceId?: string) => draftOn(deviceId)()

export const selectionOf = ({ lastByVendor }: NewMakerDraft, agent: AgentKind): AgentSelection =>
  lastByVendor[toStoredAgentKind(agent)] ?? nothingChosen

export const agentOf = ({ vendor }: NewMakerDraft): AgentKind => fromStoredAgentKind(vendor)

export function changeNewSessionDraft(patch: Partial<NewMakerDraft>, deviceId?: string): void {
  const preference = newSessionDraft(deviceId)
  preference.set({ ...preference.getSnapshot(), ...patch })
}

/** Takes over a choice of the user; a picked model makes its agent that of the next session. */
export function updateAgentSelection(agent: AgentKind, patch: Partial<AgentSelection>, deviceId?: string): void {
  const preference = newSessionDraft(deviceId)
  preference.set(withAgentSelection(preference.getSnapshot(), agent, patch))
}

export function withAgentSelection(
  draft: NewMakerDraft,
  agent: AgentKind,
  patch: Partial<AgentSelection>,
): NewMakerDraft {
  const vendor = toStoredAgentKind(agent)
  const last = selectionOf(draft, agent)
  const { permissionMode = last.permissionMode } = patch
  const kept = isAllowedOnce(permissionMode) ? last.permissionMode : permissionMode
  return {
    ...draft,
    lastByVendor: { ...draft.lastByVendor, [vendor]: { ...last, ...patch, permissionMode: kept } },
    ...(patch.model ? { vendor, modelChosenByVendor: { ...draft.modelChosenByVendor, [vendor]: true as const } } : {}),
  }
}
