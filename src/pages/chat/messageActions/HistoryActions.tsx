/*
 * Gives a message its menu for going back in the conversation. Nothing is drawn without a
 * HistoryContext, before the message is stored, or where the host offers no fork. Editing hands
 * the message to the provider, which opens the rewind dialog above the rows; forking, deleting and
 * returning to a savepoint go through helpers of their own.
 */
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Ellipsis, GitFork, History, Pencil, Trash2 } from 'lucide-react'
import { use } from 'react'
import { useNavigate } from 'react-router'
import { isOffered } from '../../host'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { returnToSavepoint } from '../turnChanges'
import { confirmAndDeleteMessage } from './deleteMessage'
import { forkAtMessage } from './forkAtMessage'
import { HistoryContext } from './HistoryProvider'

/** What a message offers to whoever wants to go back to it. */
export function HistoryActions({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const navigate = useNavigate()
  const place = use(HistoryContext)
  // A hook can't be skipped, so this one runs even without a place; a session with no row counts
  // as keeping no savepoints.
  const hasSavepoints = useSession(place?.sessionId ?? '', ({ row }) => row !== null && keepsSavepoints(row))
  // The host doesn't know it yet.
  if (!place || message.isPendingPersist) return null
  const { sessionId, goBackTo, focusText } = place
  // The offer of a fork stands for the whole menu: editing and deleting aren't asked about
  // separately.
  if (!isOffered(sessionId, ({ history }) => history.fork)) return null
  const remove = async () => {
    // The deleted row takes its menu along, so the focus moves to where the user writes. If
    // nothing was deleted, it is left alone.
    if (await confirmAndDeleteMessage(sessionId, message)) focusText()
  }
  return (
    <>
      {message.role === 'user' && (
        <IconButton
          label={t('chat.messageActionBar.edit')}
          icon={<Pencil size={13} />}
          onClick={() => goBackTo(message)}
        />
      )}
      <Menu
        align={message.role === 'user' ? 'end' : 'start'}
        entries={[
          {
            label: t('chat.messageActionBar.fork'),
            icon: <GitFork size={14} />,
            // The navigate function comes from a hook, which the helper can't call inside an
            // event, so it is handed over.
            onSelect: () => void forkAtMessage(sessionId, message, navigate),
          },
          ...(message.role === 'user' && hasSavepoints
            ? [
                {
                  label: t('savepoint.menu'),
                  icon: <History size={14} />,
                  onSelect: () => void returnToSavepoint(sessionId, message.clientId),
                },
              ]
            : []),
          { kind: 'separator' },
          {
            label: t('chat.messageActionBar.delete'),
            icon: <Trash2 size={14} />,
            danger: true,
            onSelect: () => void remove(),
          },
        ]}
      >
        <IconButton label={t('chat.messageActionBar.more')} icon={<Ellipsis size={14} />} />
      </Menu>
    </>
  )
}

/** Only the files of a project's main folder are kept around each turn. */
const keepsSavepoints = ({ workspaceKind, workingDir }: SessionRow) =>
  workspaceKind === 'project' && !managedWorktreePlace(workingDir)
