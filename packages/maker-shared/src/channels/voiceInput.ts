import type { VoicePreferences } from '../voice/preferences'
import type { AudioTrace } from '../voice/recognition'
import type { LeftWords, VoiceRunNews } from '../voice/runs'
import type { VoiceConnectionTest, VoiceInputSettings, VoiceServiceChoice } from '../voice/services'
import { push, request, send } from './define'

/** Speaking instead of typing. */
export const voiceInputChannels = {
  voiceInput: {
    getSettings: request<() => VoiceInputSettings>('voice-input:settings:get'),
    changePreferences: request<(change: Partial<VoicePreferences>) => VoiceInputSettings>('voice-input:settings:set'),
    /** Null: nobody listens any more, and the keys are forgotten. */
    chooseService: request<(choice: VoiceServiceChoice | null) => VoiceInputSettings>(
      'voice-input:model-selection:set',
    ),
    /** Without a choice the one that counts is tried. Nothing is stored. */
    testConnection: request<(choice?: VoiceServiceChoice) => VoiceConnectionTest>('voice-input:test-connection'),
    /** Begins a run, under an id of the page's own, for the draft into which the words go. Sound may follow at once. */
    start: request<(runId: string, draftId: string) => void>('voice-input:start'),
    sendAudio: send<(runId: string, chunk: Uint8Array, trace: AudioTrace) => void>('voice-input:audio'),
    /** What was begun in one draft goes on in another. */
    moveToDraft: send<(runId: string, draftId: string) => void>('voice-input:move-to-draft'),
    /** Answers when all that was said has come as a text; false when some of it never will. */
    stop: request<(runId: string) => boolean>('voice-input:stop'),
    /** The words that are still missing are not wanted any more. */
    cancel: request<(runId: string) => void>('voice-input:cancel'),
    /** Hands out, once, what was said in pages that are gone. */
    takeLeftWords: request<() => readonly LeftWords[]>('voice-input:take-left-words'),
    onNews: push<VoiceRunNews>('voice-input:news'),
    onWordsLeft: push('voice-input:words-left'),
    /** The computer goes to sleep or is locked: the microphone has to be let go. */
    onPowerStateChange: push<{ readonly reason: 'system_suspend' | 'screen_locked' }>('voice-input:power-state-change'),
  },
}
