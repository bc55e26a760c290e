import type { SpokenCorrection, SpokenSession } from '@marnu/maker-shared/voice/runs'
import { showFailure } from '../../../common/tellFailure'
import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { composerDrafts } from '../../../stores/composerDrafts'
import { translate } from '../../../texts'
import { notices } from '../../../ui/notices'
import { documentText, fromStored } from '../editor/documentText'

const log = createPageLogger('renderer/spoken-corrections')

/** What was dictated into each draft. */
const dictated = new Map<string, Omit<SpokenCorrection, 'draftId' | 'corrected' | 'session'>>()

/** Has the dictionary learn from what the user corrects in dictated texts. */
export const spokenCorrections = {
  /** The last word of a dictation stands there. */
  note(draftId: string, heard: string, said: string): void {
    const before = dictated.get(draftId)
    dictated.set(
      draftId,
      before ? { heard: `${before.heard}\n${heard}`, said: `${before.said}\n${said}` } : { heard, said },
    )
  },
  move(from: string, to: string): void {
    const found = dictated.get(from)
    dictated.delete(from)
    if (found) dictated.set(to, found)
  },
  /** The text is as the user wants it. */
  learn(draftId: string, session?: SpokenSession): void {
    const found = dictated.get(draftId)
    dictated.delete(draftId)
    const corrected = found ? documentText(fromStored(composerDrafts.get(draftId).text)).text : ''
    // Who has undone the tidying has corrected nothing.
    if (!found || !corrected || [found.said, found.heard].some((text) => corrected.includes(text))) return
    hostBridge.voiceInput
      .learnFromCorrection({ ...found, draftId, corrected, session })
      .then(tellLearned)
      .catch((failure: unknown) => log.warn('nothing is learned from a correction', failure))
  },
}

function tellLearned(words: readonly string[]): void {
  if (!words.length) return
  notices.info(translate('voice.learning.learned', { words: words.join(', ') }), {
    label: translate('voice.learning.forget'),
    onSelect: () => {
      hostBridge.voiceInput.dictionary.remove(words).catch(showFailure)
    },
  })
}
