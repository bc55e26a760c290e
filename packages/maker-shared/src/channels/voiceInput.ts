import type { ShortcutCombo } from '../appShortcuts'
import type { VoiceDictionaryEdit, VoiceDictionaryImport, VoiceDictionaryView } from '../voice/dictionary/entries'
import type { ElsewhereResult, OverlayCommand, ShortcutReach } from '../voice/elsewhere'
import type { VoicePreferences } from '../voice/preferences'
import type { AudioTrace } from '../voice/recognition'
import type { LeftWords, SpokenCorrection, SpokenPlace, TidiedWords, TidyingProblem, VoiceRunNews } from '../voice/runs'
import type { VoiceConnectionTest, VoiceInputSettings, VoiceService, VoiceServiceChoice } from '../voice/services'
import type { EnrollmentResult, SpeakerFilterStatus } from '../voice/speakerFilter'
import type { VoiceUsage } from '../voice/usage'
import { forDevices, push, request, send } from './define'

/** Speaking instead of typing. */
export const voiceInputChannels = {
  voiceInput: {
    getSettings: request<() => VoiceInputSettings>('voice-input:settings:get'),
    changePreferences: request<(change: Partial<VoicePreferences>) => VoiceInputSettings>('voice-input:settings:set'),
    /** It takes the place of another service, or stands in for all that are there. The first one listens. */
    chooseService: request<(choice: VoiceServiceChoice, replaced?: VoiceService) => VoiceInputSettings>(
      'voice-input:model-selection:set',
    ),
    /** Who is asked first, and who then. Those that are left out are forgotten, with their keys. */
    arrangeServices: request<(order: readonly VoiceService[]) => VoiceInputSettings>('voice-input:services:arrange'),
    /** What the choice leaves open is as it is stored. Nothing is stored. */
    testConnection: request<(choice: VoiceServiceChoice) => VoiceConnectionTest>('voice-input:test-connection'),
    /** The words that are to be spelt right. */
    dictionary: {
      get: request<() => VoiceDictionaryView>('voice-input:dictionary:get'),
      save: request<(edit: VoiceDictionaryEdit) => void>('voice-input:dictionary:save'),
      /** By ids or texts. What was learned is then never learned again. */
      remove: request<(terms: readonly string[]) => void>('voice-input:dictionary:remove'),
      importManualDictionaryEntries: request<(texts: readonly string[]) => VoiceDictionaryImport>(
        'voice-input:dictionary:import',
      ),
      onChanged: push('voice-input:dictionary:changed'),
      /** What another computer of the account knows. Only such a one may tell. */
      receiveState: request<(frame: unknown) => void>('voice-input:dictionary:receive', forDevices),
    },
    /** What was recorded on a phone of the account, and lies in the cloud's store, as a text. */
    transcribeRecording: request<
      (recording: {
        readonly ossKey: string
        /** Of a recording that is sealed. */
        readonly secret?: string
        readonly mimeType?: string
        readonly fileName?: string
        readonly sourceLanguage?: string
      }) => { readonly text: string; readonly provider: string; readonly model: string; readonly audioBytes: number }
    >('voice:transcribe', forDevices),
    /**
     * Begins a run, under an id of the page's own, for the draft into which the words go. Sound may follow at once. `claimId`:
     * the shortcut wants it. False where that has begun to listen elsewhere in the meantime.
     */
    start:
      request<(runId: string, draftId: string, place?: SpokenPlace, claimId?: string) => boolean>('voice-input:start'),
    sendAudio: send<(runId: string, chunk: Uint8Array, trace: AudioTrace) => void>('voice-input:audio'),
    /** What was begun in one draft goes on in another. */
    moveToDraft: send<(runId: string, draftId: string) => void>('voice-input:move-to-draft'),
    /** The user has changed something there: up to this place the text stays as it is. */
    keepWords: send<(runId: string, words: TidiedWords) => void>('voice-input:keep-words'),
    /** Answers when all that was said has come as a text; false when some of it never will. */
    stop: request<(runId: string) => boolean>('voice-input:stop'),
    /** Null where the last one was tidied, or there was none. */
    getTidyingProblem: request<() => TidyingProblem | null>('voice-input:tidying-problem:get'),
    /** Answers when what was said is tidied, or stays as it was heard. */
    whenTidied: request<(runId: string) => void>('voice-input:when-tidied'),
    /**
     * Answers when the microphone has to be let go. It fails when the way to the host is cut, which is what a browser does
     * before the computer sleeps: nobody could say it any more.
     */
    untilRelease: request<(runId: string) => void>('voice-input:until-release'),
    /** Other programs are silent from now on, if the user wants that. */
    muteOthers: request<(runId: string) => void>('voice-input:mute-others'),
    /** Nothing listens any more, though words may still come. Answers when other programs are heard again. */
    microphoneClosed: request<(runId: string) => void>('voice-input:microphone-closed'),
    /** The words that are still missing, or the tidied text, are not wanted any more. */
    cancel: request<(runId: string) => void>('voice-input:cancel'),
    /** Hands out, once, what was said in pages that are gone. */
    takeLeftWords: request<() => readonly LeftWords[]>('voice-input:take-left-words'),
    /** Answers the terms that the dictionary has learned from it. */
    learnFromCorrection: request<(correction: SpokenCorrection) => readonly string[]>(
      'voice-input:dictionary-learning:advise',
    ),
    onNews: push<VoiceRunNews>('voice-input:news'),
    onWordsLeft: push('voice-input:words-left'),
    /** The computer goes to sleep or is locked: the microphone has to be let go. */
    onPowerStateChange: push<{ readonly reason: 'system_suspend' | 'screen_locked' }>('voice-input:power-state-change'),
    /** Speaking by a key, in whatever program is in front. */
    shortcut: {
      reach: request<() => ShortcutReach>('voice-input:global-shortcut:reach'),
      onReachChanged: push<ShortcutReach>('voice-input:global-shortcut:reach-changed'),
      /** While new keys are recorded, the page has to get those that count. */
      pause: request<(isPaused: boolean) => void>('voice-input:global-shortcut:pause'),
      /** The keys that the app's own commands leave to it. */
      onKeysChanged: push<ShortcutCombo | null>('voice-input:global-shortcut:keys-changed'),
      /** The user begins to speak in this window, if it starts a run for that at once, or has ended. */
      onTrigger: push<{ readonly id: string } | { readonly phase: 'end' }>('voice-input:global-shortcut-trigger'),
      /** Nothing is to begin, here or elsewhere: the last words are still to come. */
      claim: send<(id: string) => void>('voice-input:global-shortcut-claim'),
    },
    /** The small window that shows what is heard for another program. */
    overlay: {
      ready: send<() => void>('voice-input:global-overlay-ready'),
      onCommand: push<OverlayCommand>('voice-input:global-overlay-command'),
      /** Writes the words, if there are some, where the user has begun to speak. From then on he may begin anew. */
      paste: request<(text: string) => ElsewhereResult>('voice-input:global-paste'),
      close: send<() => void>('voice-input:global-overlay-close'),
      /** It follows the pointer until the drag ends. `held`: where on the page that has taken hold of it. */
      drag: send<(phase: 'start' | 'move' | 'end', held?: { readonly x: number; readonly y: number }) => void>(
        'voice-input:global-overlay-drag',
      ),
      /** It goes, and the settings of dictation come to the front. */
      openSettings: request<() => void>('voice-input:open-settings'),
      resetPosition: request<() => void>('voice-input:global-overlay-position-reset'),
    },
  },
}

/** What belongs to speaking, and not to one recording. */
export const aroundVoiceChannels = {
  /** Only the user's own voice can count. */
  speakerFilter: {
    getStatus: request<() => SpeakerFilterStatus>('voice-input:speaker:get-status'),
    /** Answers at once, and `onStatusChanged` tells the rest. */
    downloadModels: request<() => void>('voice-input:speaker:download-models'),
    /** What has come so far is removed. */
    cancelDownload: request<() => void>('voice-input:speaker:cancel-download'),
    /** Learns the voice from samples of it, each some seconds long. */
    enroll:
      request<(samples: { readonly clips: readonly Uint8Array[] }) => EnrollmentResult>('voice-input:speaker:enroll'),
    /** Forgets the voice, and removes the models. */
    deleteProfile: request<() => void>('voice-input:speaker:delete-profile'),
    onStatusChanged: push<SpeakerFilterStatus>('voice-input:speaker:status-changed'),
  },
  voiceUsage: {
    read: request<() => VoiceUsage>('voice-input:usage:read'),
    reset: request<() => VoiceUsage>('voice-input:usage:reset'),
    /** In dollars; null where the user doesn't know it. */
    setPrice: request<(service: VoiceService, perHour: number | null) => VoiceUsage>('voice-input:usage:set-price'),
  },
}
