/*
 * Builds the dropdown of actions on one conversation. The entries are worked out anew on every
 * render: copying is always there, while the others appear only as long as the host, the agent's
 * capabilities or the reach of other computers allow them. Choosing an entry either starts its
 * work at once or sets a local flag, and that flag mounts a dialog beside the menu until the
 * dialog reports that it was closed.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { ChevronDown, Copy, FolderInput, FolderPlus, GitFork, MonitorUp } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { useComputerOf } from '../../common/computers'
import { canMove, moveQuestion } from '../../common/moves/moves'
import { sharingEntries } from '../../common/sharedTasks/sharingEntries'
import { isOffered, linkedDevices, sessionPlaces } from '../../host'
import { useAgent } from '../../stores/agents'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { copyConversationMarkdown } from './copyConversation'
import { FoldersDialog } from './FoldersDialog'
import { forkAtLatestReply } from './forkAtLatestReply'
import { MoveDialog } from './MoveDialog'

/** What can be done with a conversation as a whole. */
export function ConversationMenu({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const navigate = useNavigate()
  const title = useSession(sessionId, ({ row }) => row?.title ?? null)
  // Without a row the result is the missing row itself, null or undefined, and the next line turns
  // both into undefined for the lookup.
  const agent = useSession(sessionId, ({ row }) => row && fromStoredAgentKind(row.agentKind))
  // Compared with true, so a capability that is not known yet hides the folders entry just like
  // one that is refused.
  const canOpenFolders = useAgent(agent ?? undefined).capabilities?.writableDirs?.supported === true
  const [isChoosingFolders, setChoosingFolders] = useState(false)
  const computer = useComputerOf(sessionId)
  const [isMoving, setMoving] = useState(false)
  // Where the session can go, and who can be let in, follows from who can be reached.
  useStore(linkedDevices)
  return (
    <>
      <Menu
        entries={[
          {
            label: t('chat.conversationMenu.copy'),
            icon: <Copy size={14} />,
            // The promise is dropped on purpose, because the menu does not wait for the copying.
            onSelect: () => void copyConversationMarkdown(sessionId),
          },
          ...(isOffered(sessionId, ({ history }) => history.fork)
            ? [
                {
                  label: t('chat.conversationMenu.fork'),
                  icon: <GitFork size={14} />,
                  onSelect: () => void forkAtLatestReply(sessionId, navigate),
                },
              ]
            : []),
          ...(canOpenFolders && !sessionPlaces.deviceOf(sessionId)
            ? [
                {
                  label: t('chat.conversationMenu.folders'),
                  icon: <FolderPlus size={14} />,
                  // The entry is built only when sessionPlaces names no other device for the
                  // session, so the dialog cannot be opened from here for one that lives
                  // elsewhere.
                  onSelect: () => setChoosingFolders(true),
                },
              ]
            : []),
          ...(computer?.isOnline && isOffered(sessionId, ({ worktrees }) => worktrees.moveSession)
            ? [
                {
                  label: t('devices.otherFolder.menu'),
                  icon: <FolderInput size={14} />,
                  // The flag alone does not show the dialog: it also needs the computer, which is
                  // undefined while none is known.
                  onSelect: () => setMoving(true),
                },
              ]
            : []),
          ...sharingEntries({ id: sessionId, title }),
          ...(canMove(sessionId)
            ? [
                {
                  label: t('devices.move.menu'),
                  icon: <MonitorUp size={14} />,
                  // Unlike the two dialogs, this question is kept outside the component, so no
                  // state or markup for it is found here.
                  onSelect: () => moveQuestion.ask({ id: sessionId, title }),
                },
              ]
            : []),
        ]}
      >
        <IconButton label={t('chat.conversationMenu.label')} icon={<ChevronDown size={14} />} />
      </Menu>
      {isMoving && computer && (
        <MoveDialog sessionId={sessionId} computer={computer} onClosed={() => setMoving(false)} />
      )}
      {isChoosingFolders && <FoldersDialog sessionId={sessionId} onClosed={() => setChoosingFolders(false)} />}
    </>
  )
}
