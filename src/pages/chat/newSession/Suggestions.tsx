/*
 * Offers first tasks below the composer of a new session. Which built-in ones appear depends on
 * whether there is a folder, and suggestions of plugins take places from them. Choosing a built-in
 * task writes its prompt into the shared draft of the new session, choosing one of a plugin calls
 * that plugin, and both then tell the parent through onChosen.
 */
import { AppWindow, Bug, GitCompare, Map as MapIcon, PenLine, Puzzle, Search } from 'lucide-react'
import { callInNewSession } from '../../common/plugins/callPlugin'
import { visibleText } from '../../common/visibleText'
import { composerDrafts, NEW_SESSION_DRAFT } from '../../stores/composerDrafts'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { useText } from '../../texts'
import { documentFromText } from '../composer/editor/documentText'
import styles from './Suggestions.module.css'
import { usePluginSuggestions } from './usePluginSuggestions'

/**
 * Each id is also part of the text keys for its label and its prompt, so a new entry needs both
 * texts. The order is a ranking, since entries are cut from the end: with one plugin suggestion 4
 * - 1 = 3 remain, and "page" is left out.
 */
const inFolder = [
  { id: 'tour', Icon: MapIcon },
  { id: 'bug', Icon: Bug },
  { id: 'review', Icon: GitCompare },
  { id: 'page', Icon: AppWindow },
] as const
const withoutFolder = [
  { id: 'page', Icon: AppWindow },
  { id: 'text', Icon: PenLine },
  { id: 'question', Icon: Search },
] as const

/** In one line. */
const MOST = 4

interface SuggestionsProps {
  readonly hasFolder: boolean
  readonly onChosen: () => void
}

/** First tasks for those who don't know yet what to ask. They fill the composer, and are out of sight once it holds text. */
export function Suggestions({ hasFolder, onChosen }: SuggestionsProps) {
  const t = useText()
  const installed = usePluginSuggestions()
  // They work on this computer only.
  const plugins = useComputerInView() === undefined ? installed : []
  const choose = (text: string) => {
    const document = documentFromText({ text })
    const draft = composerDrafts.get(NEW_SESSION_DRAFT)
    // The rest of the draft is kept and only its text is replaced. If the prompt gives no
    // document, the text stays as it was.
    composerDrafts.setComposerDraft(NEW_SESSION_DRAFT, { ...draft, ...(document ? { text: document } : {}) })
    onChosen()
  }
  return (
    <ul aria-label={t('newSession.suggestion.label')} className={styles.suggestions}>
      {(hasFolder ? inFolder : withoutFolder).slice(0, MOST - plugins.length).map(({ id, Icon }) => (
        <li key={id}>
          <button
            type="button"
            className={styles.suggestion}
            onClick={() => choose(t(`newSession.suggestion.${id}.prompt`))}
          >
            <Icon size={14} />
            {t(`newSession.suggestion.${id}.label`)}
          </button>
        </li>
      ))}
      {plugins.map(({ key, name, title, prompt }) => (
        <li key={key}>
          <button
            type="button"
            className={styles.suggestion}
            onClick={() => {
              callInNewSession({ key, name }, prompt)
              onChosen()
            }}
          >
            <Puzzle size={14} />
            {visibleText(title)}
          </button>
        </li>
      ))}
    </ul>
  )
}
