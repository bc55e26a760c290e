/*
 * Offers the places where a session can work: folders of this computer, no folder at all, and
 * submenus for linked computers and hosts. A choice goes straight to onChoose together with its
 * place, while looking for a folder elsewhere is put off until the menu has closed. The open state
 * and the chosen folder belong to the parent, so the menu reports through its callbacks and keeps
 * nothing but the postponed step. Which parts appear depends on the optional callbacks that are
 * passed.
 */
import type { HostOnOffer } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { ChevronDown, Folder, FolderPen, FolderSearch, Laptop, MessageSquare } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import { useRef } from 'react'
import { pickOnce } from '../../common/pickOnce'
import { tellFailure } from '../../common/tellFailure'
import { useRecentFoldersOf } from '../../common/useRecentFolders'
import { hostBridge, linkedDevices } from '../../host'
import type { LinkedComputer } from '../../stores/devices/LinkedDevices'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import popup from '../../ui/popup.module.css'
import { useStore } from '../../ui/useStore'
import controls from '../modelSelector/controls.module.css'
import styles from './FolderMenu.module.css'
import { FolderRows, PlaceMenu, Row } from './FolderRows'
import { HostFolders } from './HostFolders'

interface FolderMenuProps {
  /** Where the session begins, if not on this computer. */
  readonly computer?: LinkedComputer | undefined
  /** The same for an SSH host. */
  readonly hostId?: string | undefined
  /** Empty for a session without a folder, undefined as long as nothing is chosen. */
  readonly folder: string | undefined
  readonly recent: readonly string[]
  readonly isOpen: boolean
  readonly onOpenChange: (isOpen: boolean) => void
  /**
   * At most one of the ids comes along: neither for this computer, deviceId for a linked one,
   * hostId for a host.
   */
  readonly onChoose: (folder: string, deviceId?: string, hostId?: string) => void
  /** Looks for a folder on another computer. Missing where only this one will do. */
  readonly onPickElsewhere?: (computer: LinkedComputer) => void
  /** Looks for a folder on a host. Missing where none will do. */
  readonly onPickOnHost?: (host: HostOnOffer) => void
  /** Opens one more folder to the agent. Missing where the agent can't use any. */
  readonly onAddExtra?: ((isWritable: boolean) => void) | undefined
  /** Where the focus goes after a choice, if not back to the button. */
  readonly onClosed?: () => void
}

/** Where the agent works: the folders of earlier sessions first. */
export function FolderMenu(props: FolderMenuProps) {
  const { computer, hostId, folder, recent, isOpen, onOpenChange, onChoose, onPickElsewhere, onPickOnHost } = props
  const { onAddExtra, onClosed } = props
  const t = useText()
  const linked = useStore(linkedDevices, (state) => state.computers)
  // Without a way to look there, linked computers are left out altogether, recent folders
  // included.
  const computers = onPickElsewhere ? linked : []
  // A path from another machine means nothing here, so it neither marks a row of this computer nor
  // sets where the dialog starts.
  const ownFolder = computer || hostId ? undefined : folder
  /** A dialog that opens before the menu has given the focus back would lose it. */
  const next = useRef<() => void>(undefined)
  // Undefined and the empty string differ: the first asks the user to choose, the second says that
  // the session has no folder.
  const isUnchosen = folder === undefined
  const name = folder ? baseName(folder) : t(isUnchosen ? 'newSession.folder.choose' : 'newSession.folder.none')
  const place = computer?.name ?? hostId
  // For example, /work/app on a computer named Studio reads "app · Studio", and just "app" on this
  // one.
  const text = place ? `${name} · ${place}` : name

  const pick = async () => {
    await tellFailure(async () => {
      const picked = await pickOnce(() =>
        hostBridge.dialog.showOpenDirectory(ownFolder ? { defaultPath: ownFolder } : {}),
      )
      // A dialog that gives no path leaves the earlier choice as it is.
      if (picked.path) onChoose(picked.path)
    })
  }

  return (
    <DropdownMenu.Root open={isOpen} onOpenChange={onOpenChange}>
      <DropdownMenu.Trigger
        type="button"
        title={folder}
        aria-label={`${t('newSession.folder.label')}: ${text}`}
        className={classNames(controls.trigger, styles.trigger, isUnchosen && styles.unchosen)}
      >
        <Folder size={14} />
        <span className={controls.name}>{text}</span>
        <ChevronDown size={13} />
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          align="end"
          sideOffset={4}
          collisionPadding={8}
          loop
          className={classNames(popup.popup, styles.menu)}
          onCloseAutoFocus={(event) => {
            // Keeps Radix from focusing the trigger, which would take the focus away from where
            // onClosed puts it.
            if (onClosed) event.preventDefault()
            // Runs whenever the menu closes, also when nothing was chosen.
            onClosed?.()
            // A microtask runs once the current call stack is done, so Radix has handled the focus
            // by the time the dialog opens.
            if (next.current) queueMicrotask(next.current)
            // The queued function is already handed over; clearing the ref keeps a later close
            // from opening the same dialog again.
            next.current = undefined
          }}
        >
          <FolderRows recent={recent} folder={ownFolder} onChoose={onChoose} onPick={() => void pick()} />
          <Row icon={<MessageSquare size={14} />} isChosen={ownFolder === ''} onSelect={() => onChoose('')}>
            {t('newSession.folder.none')}
          </Row>
          {computers.length > 0 && <DropdownMenu.Separator className={popup.separator} />}
          {computers.map((other) => (
            <PlaceMenu
              key={other.deviceId}
              icon={<Laptop size={14} />}
              name={other.name}
              away={other.isOnline ? undefined : t('devices.away')}
            >
              <FoldersElsewhere
                computer={other}
                folder={other.deviceId === computer?.deviceId ? folder : undefined}
                onChoose={(path) => onChoose(path, other.deviceId)}
                onPick={() => {
                  // Stored and not called: selecting the row closes the menu, and the close
                  // handler above then runs it.
                  next.current = () => onPickElsewhere?.(other)
                }}
              />
            </PlaceMenu>
          ))}
          {onPickOnHost && (
            <HostFolders
              hostId={hostId}
              folder={folder}
              onChoose={(path, id) => onChoose(path, undefined, id)}
              onPick={(host) => {
                // Put off until the close, as for a linked computer.
                next.current = () => onPickOnHost(host)
              }}
            />
          )}
          {onAddExtra && (
            <>
              <DropdownMenu.Separator className={popup.separator} />
              <Row icon={<FolderSearch size={14} />} onSelect={() => onAddExtra(false)}>
                {t('newSession.extra.addRead')}
              </Row>
              <Row icon={<FolderPen size={14} />} onSelect={() => onAddExtra(true)}>
                {t('newSession.extra.addWrite')}
              </Row>
            </>
          )}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}

interface FoldersElsewhereProps {
  readonly computer: LinkedComputer
  /** The chosen one, if it lies there. */
  readonly folder: string | undefined
  /**
   * Gets the path alone; the menu adds the id of the computer.
   */
  readonly onChoose: (folder: string) => void
  readonly onPick: () => void
}

/**
 * A component of its own, so that the hook for recent folders runs per computer. Radix mounts the
 * content of a submenu when it opens, so the hook doesn't run for computers whose submenu stays
 * closed.
 */
function FoldersElsewhere({ computer, folder, onChoose, onPick }: FoldersElsewhereProps) {
  const t = useText()
  // Undefined counts as an empty list below, which leaves the chosen folder, if there is one, and
  // the row for picking another.
  const recent = useRecentFoldersOf(computer.deviceId)
  return (
    <>
      <FolderRows recent={recent ?? []} folder={folder} onChoose={onChoose} onPick={onPick} />
      <Row icon={<MessageSquare size={14} />} isChosen={folder === ''} onSelect={() => onChoose('')}>
        {t('newSession.folder.none')}
      </Row>
    </>
  )
}
