import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import {
  AppWindow,
  Bot,
  File,
  Folder,
  FolderSearch,
  Globe,
  MessageSquareText,
  MessagesSquare,
  Puzzle,
} from 'lucide-react'
import type { Ref } from 'react'
import { pathWithin } from '../../common/pathWithin'
import { pickOnce } from '../../common/pickOnce'
import { visibleText } from '../../common/visibleText'
import { hostBridge, sessionPlaces } from '../../host'
import { describeFailure, useText } from '../../texts'
import { notices } from '../../ui/notices'
import type { Mention } from './editor/composerCommands'
import { type MentionMatch, toMention } from './fileMatches'
import styles from './MentionMenu.module.css'
import { useMentionMatches } from './mentions/useMentionMatches'
import { OptionMenu, type OptionMenuHandle } from './OptionMenu'

interface MentionMenuProps {
  readonly ref: Ref<OptionMenuHandle>
  readonly id: string
  /** The line under the mark, for the text that keeps the focus. */
  readonly onMarked: (optionId: string | undefined) => void
  readonly query: string
  readonly workingDir: string
  /** The session that the message is for, which it needs not name. */
  readonly sessionId: string
  /** Who reads the message. */
  readonly agentKind?: AgentKind | undefined
  readonly onChoose: (mention: Mention) => void
  readonly onDismiss: () => void
}

/** What fits the word behind the at-sign: files of the session's folder, other sessions, open pages and windows. */
export function MentionMenu({ workingDir, sessionId, agentKind, onChoose, ...menu }: MentionMenuProps) {
  const t = useText()
  const { query, onDismiss } = menu
  // The dialog of the system shows the files of this computer.
  const isHere = sessionPlaces.deviceOf(sessionId) === undefined
  const matches = useMentionMatches(query, { workingDir, sessionId, agentKind })
  const lookFor = async () => {
    try {
      const picked = await pickOnce(() =>
        hostBridge.dialog.showOpenResource(workingDir ? { defaultPath: workingDir } : {}),
      )
      if (picked.path === null) return onDismiss()
      const path = pathWithin(picked.path, workingDir) ?? picked.path
      onChoose(toMention(picked.kind === 'directory' ? `${path}/` : path))
    } catch (failure) {
      notices.error(describeFailure(failure))
    }
  }
  const found = matches.map((match) => ({
    id: `${match.kind} ${match.path}`,
    onChoose: () => onChoose(match),
    row: (
      <>
        <Sign match={match} />
        <span className={styles.name}>{visibleText(match.label)}</span>
        <span className={styles.path}>{visibleText(match.detail)}</span>
      </>
    ),
  }))
  const other = {
    id: 'other',
    onChoose: () => void lookFor(),
    row: (
      <>
        <FolderSearch size={14} />
        <span className={styles.name}>{t('composer.mention.other')}</span>
      </>
    ),
  }
  return (
    <OptionMenu
      {...menu}
      label={t('composer.mention.label')}
      // A word that names nothing is a word.
      options={found.length || !query ? [...found, ...(isHere ? [other] : [])] : []}
      // What was said somewhere holds most words: it is never meant unless the user goes there.
      isUnlikely={matches[0]?.isMessage === true}
    />
  )
}

function Sign({ match: { kind, isMessage } }: { readonly match: MentionMatch }) {
  if (kind === 'session') return isMessage ? <MessageSquareText size={14} /> : <MessagesSquare size={14} />
  if (kind === 'agent') return <Bot size={14} />
  if (kind === 'browser-tab') return <Globe size={14} />
  if (kind === 'desktop-window') return <AppWindow size={14} />
  if (kind === 'plugin') return <Puzzle size={14} />
  return kind === 'dir' ? <Folder size={14} /> : <File size={14} />
}
