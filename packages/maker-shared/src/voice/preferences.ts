import { CURRENT_MARNU_REGION } from '../brandIdentity'
import { isRecord } from '../records'

export const SPEAKER_FILTER_STRICTNESS = ['relaxed', 'standard', 'strict'] as const
export type SpeakerFilterStrictness = (typeof SPEAKER_FILTER_STRICTNESS)[number]

/** A key that begins a dictation, or one that only modifies others and does it alone. */
export interface VoiceInputShortcut {
  readonly trigger: 'keyboard' | 'modifier'
  /** The physical key, as pages name it. */
  readonly code: string
  /** What stands on the key. */
  readonly key: string
  readonly modifiers: Readonly<Record<'meta' | 'ctrl' | 'alt' | 'shift' | 'fn', boolean>>
}

/** What somebody who speaks can choose, beside the service that listens. */
export interface VoicePreferences {
  /** The language that is spoken, as a tag; "auto" lets the service find out. */
  readonly language: string
  /** Null is the system's own choice. */
  readonly microphoneDeviceId: string | null
  /** Other programs are silent while somebody speaks. */
  readonly muteSystemAudio: boolean
  /** A tone at both ends of a recording. */
  readonly playInteractionSound: boolean
  /** What was heard is tidied by a small model. */
  readonly refinementEnabled: boolean
  /** How, in the user's own words; empty is the app's own way. */
  readonly refinementInstructions: string
  /** The dictionary learns from what the user corrects. */
  readonly autoDictionaryEnabled: boolean
  readonly dictionarySyncEnabled: boolean
  /** Only the user's own voice counts. */
  readonly speakerFilterEnabled: boolean
  readonly speakerFilterStrictness: SpeakerFilterStrictness
  /** Begins a dictation in other programs; null: none does. */
  readonly shortcut: VoiceInputShortcut | null
}

export const DEFAULT_VOICE_PREFERENCES: VoicePreferences = {
  language: CURRENT_MARNU_REGION === 'cn' ? 'zh-CN' : 'auto',
  microphoneDeviceId: null,
  muteSystemAudio: true,
  playInteractionSound: true,
  refinementEnabled: true,
  refinementInstructions: '',
  autoDictionaryEnabled: true,
  dictionarySyncEnabled: true,
  speakerFilterEnabled: false,
  speakerFilterStrictness: 'standard',
  shortcut: null,
}

export const MAX_INSTRUCTIONS_LENGTH = 4_000

const text = (maxLength: number) => (value: unknown) =>
  typeof value === 'string' && value.length <= maxLength ? value : undefined
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined)

/** Each answers undefined for what it can't be. */
const READERS: { readonly [K in keyof VoicePreferences]: (value: unknown) => VoicePreferences[K] | undefined } = {
  language: (value) => text(40)(value) || undefined,
  microphoneDeviceId: (value) => (value === null ? null : text(500)(value) || undefined),
  muteSystemAudio: flag,
  playInteractionSound: flag,
  refinementEnabled: flag,
  refinementInstructions: text(MAX_INSTRUCTIONS_LENGTH),
  autoDictionaryEnabled: flag,
  dictionarySyncEnabled: flag,
  speakerFilterEnabled: flag,
  speakerFilterStrictness: (value) => SPEAKER_FILTER_STRICTNESS.find((known) => known === value),
  shortcut: (value) => (value === null ? null : readVoiceInputShortcut(value)),
}

/** The preferences that a record holds, and the names of those that it can't mean. */
export function readVoicePreferences(value: Readonly<Record<string, unknown>>): {
  readonly preferences: Partial<VoicePreferences>
  readonly wrong: readonly string[]
} {
  const names = Object.keys(READERS).filter((name) => value[name] !== undefined)
  const read = names.map((name) => [name, READERS[name as keyof VoicePreferences](value[name])] as const)
  return {
    preferences: Object.fromEntries(read.filter(([, found]) => found !== undefined)),
    wrong: read.flatMap(([name, found]) => (found === undefined ? [name] : [])),
  }
}

function readVoiceInputShortcut(value: unknown): VoiceInputShortcut | undefined {
  if (!isRecord(value)) return undefined
  const code = text(40)(value.code)?.trim()
  if (!code) return undefined
  const trigger = value.trigger === 'modifier' ? 'modifier' : 'keyboard'
  const held = trigger === 'keyboard' && isRecord(value.modifiers) ? value.modifiers : {}
  const isHeld = (name: string) => held[name] === true
  return {
    ...{ trigger, code, key: text(40)(value.key)?.trim() || code },
    modifiers: {
      ...{ meta: isHeld('meta'), ctrl: isHeld('ctrl'), alt: isHeld('alt') },
      ...{ shift: isHeld('shift'), fn: isHeld('fn') },
    },
  }
}
