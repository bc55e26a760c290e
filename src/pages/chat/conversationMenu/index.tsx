import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { ChevronDown, Copy, FolderPlus, GitFork } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { isOffered, sessionPlaces } from '../../host'
import { useAgent } from '../../stores/agents'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { copyConversationMarkdown } from './copyConversation'
import { FoldersDialog } from './FoldersDialog'
import { forkAtLatestReply } from './forkAtLatestReply'

/** What can be done with a conversation as a whole. */
export function ConversationMenu({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const navigate = useNavigate()
  const agent = useSession(sessionId, ({ row }) => row && fromStoredAgentKind(row.agentKind))
  const canOpenFolders = useAgent(agent ?? undefined).capabilities?.writableDirs?.supported === true
  const [isChoosingFolders, setChoosingFolders] = useState(false)
  return (
    <>
      <Menu
        entries={[
          {
            label: t('chat.conversationMenu.copy'),
            icon: <Copy size={14} />,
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
                  onSelect: () => setChoosingFolders(true),
                },
              ]
            : []),
        ]}
      >
        <IconButton label={t('chat.conversationMenu.label')} icon={<ChevronDown size={14} />} />
      </Menu>
      {isChoosingFolders && <FoldersDialog sessionId={sessionId} onClosed={() => setChoosingFolders(false)} />}
    </>
  )
}
