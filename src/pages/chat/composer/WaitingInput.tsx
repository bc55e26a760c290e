/*
 * Renders one waiting message as a row: its sender, a one-line preview, a word on its condition
 * and the controls that the reader may use. The condition comes from two sides, the input itself
 * (held, held back) and the id lists in the session's store (joining, being edited). The actions
 * are callbacks from the parent, gathered in `on`, so nothing in the queue is changed here. A
 * joining message shows no controls, and a guest gets them only where isUsersOwn holds, without
 * sending, holding or moving.
 */
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { projectReadableText } from '@marnu/maker-shared/references/agentReferences'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import { ArrowDown, ArrowUp, CornerDownRight, Ellipsis, Pause, Pencil, Play, X } from 'lucide-react'
import { keyLabel, MESSAGE_KEYS } from '../../common/viewKeys'
import { isGuestIn } from '../../host'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { SenderChip } from '../timeline/rows/MessageSender'
import { describeHeldBack } from './heldBack'
import styles from './WaitingInputs.module.css'

interface WaitingInputProps {
  readonly sessionId: string
  readonly input: WrittenInput
  readonly isFirst: boolean
  readonly isLast: boolean
  readonly onEdit: () => void
  readonly onSendNow: () => void
  readonly onHold: () => void
  readonly onMoveUp: () => void
  readonly onMoveDown: () => void
  readonly onRemove: () => void
}

/** One message that waits, with what the user can do about it. */
export function WaitingInput({ sessionId, input, isFirst, isLast, ...on }: WaitingInputProps) {
  const t = useText()
  const isJoining = useSession(sessionId, ({ steeringIds }) => steeringIds.includes(input.clientId))
  const isEdited = useSession(sessionId, ({ editingIds }) => editingIds.includes(input.clientId))
  // An idle agent can take the message at once, a running one only if the session can steer.
  const canGoNow = useSession(sessionId, ({ status, canSteer }) => !status.isRunning || canSteer)
  const { origin, sourcePlugin, sharedTaskAuthor } = input
  const isGuest = isGuestIn(sessionId)
  // Shared by both menus: the guest's single entry, and the last one for everybody else.
  const remove = { label: t('composer.waiting.remove'), icon: <X size={14} />, onSelect: on.onRemove }
  // The order is the precedence: a message that is held and also open in an editor reads as
  // onHold. A reason in heldBackBy takes the place of this word in the row, even for a joining
  // message.
  const state = isJoining ? 'joining' : input.isHeld ? 'onHold' : isEdited ? 'beingEdited' : undefined
  return (
    <>
      <SenderChip agentMeta={{ origin, sourcePlugin, sharedTaskAuthor }} />
      <span className={styles.text}>{previewOf(input)}</span>
      {(state || input.heldBackBy) && (
        <span className={styles.state}>
          {input.heldBackBy ? describeHeldBack(input.heldBackBy, t) : t(`composer.waiting.${state ?? 'onHold'}`)}
        </span>
      )}
      {!isJoining && (!isGuest || isUsersOwn(input)) && (
        <>
          {canGoNow && !isGuest && (
            <IconButton
              className={styles.action}
              label={t('composer.waiting.sendNow')}
              tooltipSide="top"
              icon={<CornerDownRight size={13} />}
              onClick={on.onSendNow}
            />
          )}
          {/* What others have written would become the user's own word. */}
          {isUsersOwn(input) && (
            <IconButton
              className={styles.action}
              label={t('composer.waiting.edit')}
              tooltipSide="top"
              icon={<Pencil size={13} />}
              onClick={on.onEdit}
            />
          )}
          <Menu
            align="end"
            side="top"
            entries={
              isGuest
                ? [remove]
                : [
                    {
                      label: t('composer.waiting.moveUp'),
                      icon: <ArrowUp size={14} />,
                      shortcut: keyLabel(MESSAGE_KEYS.moveUp),
                      disabled: isFirst,
                      onSelect: on.onMoveUp,
                    },
                    {
                      label: t('composer.waiting.moveDown'),
                      icon: <ArrowDown size={14} />,
                      shortcut: keyLabel(MESSAGE_KEYS.moveDown),
                      disabled: isLast,
                      onSelect: on.onMoveDown,
                    },
                    {
                      label: t(input.isHeld ? 'composer.waiting.release' : 'composer.waiting.hold'),
                      icon: input.isHeld ? <Play size={14} /> : <Pause size={14} />,
                      onSelect: on.onHold,
                    },
                    { kind: 'separator' },
                    remove,
                  ]
            }
          >
            <IconButton
              className={styles.action}
              label={t('composer.waiting.more')}
              tooltipSide="top"
              icon={<Ellipsis size={14} />}
            />
          </Menu>
        </>
      )}
    </>
  )
}

/**
 * Takes the first source that applies: the origin's display text, returned as it is, else the
 * persisted content made readable, else the raw text for the agent. Attachment names come from the
 * persisted content, so only the middle case can have them.
 */
function previewOf({ text: agentText, persistedContent, origin }: WrittenInput): string {
  // What the app says in the name of a session is written for its agent.
  if (origin?.displayText) return origin.displayText
  const content = readPersistedUserContent(persistedContent)
  const { images = [], files = [] } = content ?? {}
  const text = content ? projectReadableText(content) : agentText
  // A nameless attachment becomes an empty string, which filter(Boolean) drops below, so it leaves
  // no stray separator.
  const names = [...images, ...files].map(({ name }) => name ?? '')
  // Cutting comes first, so the whitespace pass sees at most 300 characters; the names are not
  // cut. "Fix", two line breaks and "this", sent with a.png and a nameless image, give "Fix this ·
  // a.png".
  return [text.slice(0, 300).replace(/\s+/g, ' '), ...names].filter(Boolean).join(' · ')
}
