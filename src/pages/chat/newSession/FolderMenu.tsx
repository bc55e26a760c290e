import { baseName } from '@marnu/maker-shared/paths'
import { Check, ChevronDown, Folder, FolderOpen, FolderPen, FolderSearch, MessageSquare } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import type { ReactNode } from 'react'
import { pickOnce } from '../../common/pickOnce'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import popup from '../../ui/popup.module.css'
import controls from '../modelSelector/controls.module.css'
import styles from './FolderMenu.module.css'

/** More would be a list to read. */
const SHOWN_FOLDERS = 8

interface FolderMenuProps {
  /** Empty for a session without a folder, undefined as long as nothing is chosen. */
  readonly folder: string | undefined
  readonly recent: readonly string[]
  readonly isOpen: boolean
  readonly onOpenChange: (isOpen: boolean) => void
  readonly onChoose: (folder: string) => void
  /** Opens one more folder to the agent. Missing where the agent can't use any. */
  readonly onAddExtra: ((isWritable: boolean) => void) | undefined
  /** Where the focus goes after a choice. */
  readonly onClosed: () => void
}

/** Where the agent works: the folders of earlier sessions first. */
export function FolderMenu({ folder, recent, isOpen, onOpenChange, onChoose, onAddExtra, onClosed }: FolderMenuProps) {
  const t = useText()
  const isUnchosen = folder === undefined
  const text = folder ? baseName(folder) : t(isUnchosen ? 'newSession.folder.choose' : 'newSession.folder.none')
  const folders = [...new Set([...(folder ? [folder] : []), ...recent])].slice(0, SHOWN_FOLDERS)

  const pick = async () => {
    await tellFailure(async () => {
      const picked = await pickOnce(() => hostBridge.dialog.showOpenDirectory(folder ? { defaultPath: folder } : {}))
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
            event.preventDefault()
            onClosed()
          }}
        >
          {folders.map((path) => (
            <Row key={path} icon={<Folder size={14} />} isChosen={path === folder} onSelect={() => onChoose(path)}>
              <span className={styles.name}>{baseName(path)}</span>
              <span className={styles.path}>
                <bdi>{parentOf(path)}</bdi>
              </span>
            </Row>
          ))}
          {folders.length > 0 && <DropdownMenu.Separator className={popup.separator} />}
          <Row icon={<FolderOpen size={14} />} onSelect={() => void pick()}>
            {t(folders.length ? 'newSession.folder.other' : 'newSession.folder.choose')}
          </Row>
          <Row icon={<MessageSquare size={14} />} isChosen={folder === ''} onSelect={() => onChoose('')}>
            {t('newSession.folder.none')}
          </Row>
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

const parentOf = (path: string) => path.slice(0, path.lastIndexOf(baseName(path))).replace(/(.)[\\/]$/, '$1')

interface RowProps {
  readonly icon: ReactNode
  readonly isChosen?: boolean
  readonly onSelect: () => void
  readonly children: ReactNode
}

function Row({ icon, isChosen = false, onSelect, children }: RowProps) {
  return (
    <DropdownMenu.Item onSelect={onSelect} className={popup.item}>
      <span className={popup.icon}>{icon}</span>
      {children}
      {isChosen && (
        <span className={popup.trailing}>
          <Check size={14} />
        </span>
      )}
    </DropdownMenu.Item>
  )
}
