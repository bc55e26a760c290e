import { ChevronDown, Copy, GitFork } from 'lucide-react'
import { useNavigate } from 'react-router'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { copyConversationMarkdown } from './copyConversation'
import { forkAtLatestReply } from './forkAtLatestReply'

/** What can be done with a conversation as a whole. */
export function ConversationMenu({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const navigate = useNavigate()
  return (
    <Menu
      entries={[
        {
          label: t('chat.conversationMenu.copy'),
          icon: <Copy size={14} />,
          onSelect: () => void copyConversationMarkdown(sessionId),
        },
        {
          label: t('chat.conversationMenu.fork'),
          icon: <GitFork size={14} />,
          onSelect: () => void forkAtLatestReply(sessionId, navigate),
        },
      ]}
    >
      <IconButton label={t('chat.conversationMenu.label')} icon={<ChevronDown size={14} />} />
    </Menu>
  )
}
