import path from 'node:path'
import { AGENT_KINDS, type AgentKind, isAgentKind } from '@marnu/maker-shared/agentKinds'
import {
  IM_CHANNELS,
  type ImChannel,
  type ImDefaultSettings,
  type ImDefaultSettingsDocument,
} from '@marnu/maker-shared/im'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'
import { isRecord, recordOf } from '@marnu/maker-shared/records'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'

/** Which model, and how it runs. */
export type ModelSettings = Pick<ImDefaultSettings, 'model' | 'providerId' | 'effort' | 'fastMode'>

export interface ChatDefaultsOptions {
  /** The owner's folder. */
  readonly dir: string
  /** The model that was chosen while somebody offers it, else the one that the desk would take. Null: nobody offers any. */
  readonly findModel: (agentKind: AgentKind, chosen?: ModelSettings) => Promise<ModelSettings | null>
  /** With which agent the user last began a session at the desk. */
  readonly lastAgent: () => Promise<AgentKind>
  readonly log: Logger
}

interface Chosen {
  readonly global: ImDefaultSettings | null
  readonly channels: Partial<Readonly<Record<ImChannel, ImDefaultSettings>>>
}

/** With what new chats begin: in all apps alike, or in one of them with settings of its own. */
export function createChatDefaults({ dir, findModel, lastAgent, log }: ChatDefaultsOptions) {
  const file = createOverrideSettingsFile<Chosen>({
    filePath: () => path.join(dir, 'chat-defaults-settings.json'),
    defaults: { global: null, channels: {} },
    normalize: readChosen,
    label: 'chat defaults',
    log,
  })

  async function complete(chosen: ImDefaultSettings | null): Promise<ImDefaultSettings> {
    const wanted = chosen?.agentKind ?? (await lastAgent())
    const permissionMode = chosen?.permissionMode ?? 'ask'
    // Another agent takes the chat where nobody offers a model for the chosen one.
    for (const agentKind of [wanted, ...AGENT_KINDS.filter((kind) => kind !== wanted)]) {
      const model = await findModel(agentKind, (agentKind === wanted && chosen) || undefined)
      if (!model) continue
      if (chosen && (model.model !== chosen.model || model.providerId !== chosen.providerId)) {
        const { model: modelId, providerId } = chosen
        log.warn('the model for new chats is not offered any more', { agentKind, modelId, providerId, fallback: model })
      }
      return { agentKind, ...model, permissionMode }
    }
    return { agentKind: wanted, model: '', providerId: null, effort: null, fastMode: false, permissionMode }
  }

  const chosenFor = (channel: ImChannel) => {
    file.invalidateIfChanged()
    const { global, channels } = file.read()
    return channels[channel] ?? global
  }

  async function describe(): Promise<ImDefaultSettingsDocument> {
    const { global, channels } = file.read()
    return { global: await complete(global), isCustomized: global !== null, channels }
  }

  async function change(channel: ImChannel | null, settings: ImDefaultSettings | null) {
    await file.updateAtomic(({ value: { channels } }) => {
      if (channel === null) return { global: settings }
      const { [channel]: _, ...others } = channels
      return { channels: settings ? { ...others, [channel]: settings } : others }
    })
    return describe()
  }

  const parseChannel = (value: unknown) => (value === null ? null : requireEnum(value, IM_CHANNELS, 'channel'))

  return {
    /** With what the next chat begins in this app. */
    settingsFor: (channel: ImChannel) => complete(chosenFor(channel)),
    /** Another text once the user has chosen something else for this app. */
    choiceFor: (channel: ImChannel): string => JSON.stringify(chosenFor(channel)),
    requests: {
      get: describe,
      set: (_: unknown, channel: unknown, settings: unknown) => change(parseChannel(channel), parseSettings(settings)),
      reset: (_: unknown, channel: unknown) => change(parseChannel(channel), null),
    },
  }
}

export type ChatDefaults = ReturnType<typeof createChatDefaults>

function parseSettings(value: unknown): ImDefaultSettings {
  const given = requireObject(value, 'settings')
  const textOrNull = (name: string) =>
    given[name] ? requireString(given[name], name, { maxLength: 512 }).trim() : null
  return {
    agentKind: requireEnum(given.agentKind, AGENT_KINDS, 'agentKind'),
    model: requireString(given.model, 'model', { maxLength: 512 }).trim(),
    providerId: textOrNull('providerId'),
    effort: textOrNull('effort'),
    fastMode: requireBoolean(given.fastMode, 'fastMode'),
    permissionMode: requireEnum(given.permissionMode, PERMISSION_MODES, 'permissionMode'),
  }
}

/** What can't be used is as if nobody had chosen it. */
function readChosen(value: unknown): Chosen {
  const { global, channels } = recordOf(value)
  const known = IM_CHANNELS.flatMap((channel) => {
    const settings = readSettings(recordOf(channels)[channel])
    return settings ? [[channel, settings] as const] : []
  })
  return { global: readSettings(global), channels: Object.fromEntries(known) }
}

function readSettings(value: unknown): ImDefaultSettings | null {
  if (!isRecord(value) || !isAgentKind(value.agentKind)) return null
  try {
    return parseSettings({ fastMode: false, permissionMode: 'ask', ...value })
  } catch {
    return null // written by hand, or by another version
  }
}
