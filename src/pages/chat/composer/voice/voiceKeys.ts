import { matchesShortcut } from '@marnu/maker-shared/appShortcuts'
import { endsShortcut, ShortcutHoldPhaseController, speakByPhases } from '@marnu/maker-shared/voice/shortcut'
import { appShortcuts, areShortcutsBlocked, isShortcutRecording } from '../../../common/shortcuts'
import { hostBridge } from '../../../host'

interface Speaking {
  readonly isSpeaking: () => boolean
  /** Does nothing when there is no composer to speak into. `claimId`: the host waits for who takes it. */
  readonly begin: (claimId?: string) => void
  readonly finish: () => void
}

/** Speaks into the composer by the shortcut, whether the desktop gives it to the host or to this page. */
export function followVoiceKeys({ isSpeaking, begin, finish }: Speaking): void {
  const { shortcut } = hostBridge.voiceInput
  shortcut.onTrigger((news) => {
    if ('phase' in news) finish()
    else if (!areShortcutsBlocked()) begin(news.id)
  })

  const key = new ShortcutHoldPhaseController({
    onTrigger: speakByPhases({ isSpeaking, begin: () => begin(), finish }),
  })
  const ofVoice = (isOurs: (event: KeyboardEvent) => boolean, isPressed: boolean) => (event: KeyboardEvent) => {
    if (event.repeat || isShortcutRecording() || areShortcutsBlocked() || !isOurs(event)) return
    if (isPressed) event.preventDefault()
    key.setPressed(isPressed, event.timeStamp)
  }
  const combo = () => appShortcuts.getSnapshot().voiceKeys
  const begins = (event: KeyboardEvent) => {
    const keys = combo()
    return keys !== null && !event.isComposing && matchesShortcut(keys, event)
  }
  const ends = ({ code }: KeyboardEvent) => {
    const keys = combo()
    return keys !== null && endsShortcut(keys, code)
  }
  window.addEventListener('keydown', ofVoice(begins, true), true)
  window.addEventListener('keyup', ofVoice(ends, false), true)
  window.addEventListener('blur', ({ timeStamp }) => key.setPressed(false, timeStamp))
}
