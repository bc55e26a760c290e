/*
 * A menu of the session's subagent runs, from which another one can be opened. OtherRuns holds
 * only whether the menu is open; Runs sits inside its content, so it is built at each opening and
 * fetches the first page then. Further pages are fetched on request and added at the end.
 */
import type { SubagentRun } from '@marnu/maker-shared/channels'
import { Ellipsis } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import { useEffect, useState } from 'react'
import { bridgeOf } from '../../host'
import { taskFocus } from '../../stores/sessions/taskFocus'
import { describeFailure, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import popup from '../../ui/popup.module.css'
import { Spinner } from '../../ui/Spinner'
import styles from './taskFocus.module.css'

interface OtherRunsProps {
  readonly sessionId: string
  /** The call of the one that is shown. */
  readonly toolUseId: string
}

/** The way from one subagent to the others of the session, the newest first. */
export function OtherRuns({ sessionId, toolUseId }: OtherRunsProps) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  return (
    <DropdownMenu.Root open={isOpen} onOpenChange={setOpen}>
      <DropdownMenu.Trigger asChild>
        <IconButton label={t('subagents.others')} icon={<Ellipsis size={16} />} />
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          align="end"
          sideOffset={4}
          collisionPadding={8}
          loop
          className={popup.popup}
          aria-label={t('subagents.others')}
        >
          <Runs sessionId={sessionId} toolUseId={toolUseId} />
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}

function Runs({ sessionId, toolUseId }: OtherRunsProps) {
  const t = useText()
  const [runs, setRuns] = useState<readonly SubagentRun[]>([])
  // Undefined until the first answer, a string while older runs remain, null at the end or after a
  // failure.
  const [cursor, setCursor] = useState<string | null>()
  const load = async (from?: string) => {
    try {
      const page = await bridgeOf(sessionId).maker.subagents.list(sessionId, from)
      // Adds to the list as it is when the answer comes, not as it was when the call began.
      setRuns((known) => [...known, ...page.runs])
      setCursor(page.nextCursor)
    } catch (failure) {
      // Null ends the spinner if the first page fails. If a later one fails, the runs already
      // listed stay, but the item for older ones goes until the menu is opened again.
      setCursor(null)
      notices.error(describeFailure(failure))
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the menu is built anew each time it opens
  useEffect(() => void load(), [])
  if (cursor === undefined) {
    return (
      <div className={styles.loading}>
        <Spinner size={13} />
      </div>
    )
  }
  // A run is opened by the call that started it, so one without such a call is listed but can't be
  // chosen. The check mark stands at the run that is shown now.
  return (
    <>
      {runs.map(({ id, title, status, parentToolUseId }) => (
        <DropdownMenu.CheckboxItem
          key={id}
          className={popup.item}
          checked={parentToolUseId === toolUseId}
          disabled={!parentToolUseId}
          onSelect={() => parentToolUseId && taskFocus.open(sessionId, parentToolUseId)}
        >
          <span className={styles.runTitle} dir="auto">
            {title || t('subagents.untitled')}
          </span>
          <span className={styles.runStatus}>{t(`subagents.status.${status}`)}</span>
        </DropdownMenu.CheckboxItem>
      ))}
      {cursor && (
        <DropdownMenu.Item
          className={popup.item}
          onSelect={(event) => {
            // Choosing an item closes the menu by default; here it must stay open to show the runs
            // that are added.
            event.preventDefault()
            void load(cursor)
          }}
        >
          {t('subagents.older')}
        </DropdownMenu.Item>
      )}
    </>
  )
}
