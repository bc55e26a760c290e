/*
 * Supplies the building blocks of the folder menu: a plain row, a row for a folder, the list of
 * recent folders and a submenu for another place. FolderRows puts the chosen folder before the
 * recent ones and ends with a row that leads to a picker. Nothing is kept here; choices go up
 * through the callbacks.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { Check, ChevronRight, Folder, FolderOpen } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import type { ReactNode } from 'react'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import popup from '../../ui/popup.module.css'
import styles from './FolderMenu.module.css'

/** More would be a list to read. */
const SHOWN_FOLDERS = 8

interface FolderRowsProps {
  readonly recent: readonly string[]
  /** The chosen one, if it is one of these. */
  readonly folder: string | undefined
  readonly onChoose: (folder: string) => void
  readonly onPick: () => void
}

/** The folders of earlier sessions on one computer, and the way to all others. */
export function FolderRows({ recent, folder, onChoose, onPick }: FolderRowsProps) {
  const t = useText()
  // The wording of the last row and the separator depend on this list and not on recent, as a
  // chosen folder alone also fills it.
  const folders = shownFolders(folder, recent)
  return (
    <>
      {folders.map((path) => (
        <FolderRow key={path} path={path} isChosen={path === folder} onSelect={() => onChoose(path)} />
      ))}
      {folders.length > 0 && <DropdownMenu.Separator className={popup.separator} />}
      <Row icon={<FolderOpen size={14} />} onSelect={onPick}>
        {t(folders.length ? 'newSession.folder.other' : 'newSession.folder.choose')}
      </Row>
    </>
  )
}

/**
 * The chosen folder leads, so the cut can't drop it, and the Set removes its second mention: /c
 * chosen with /a and /c recent gives /c, /a. An empty or undefined choice adds nothing.
 */
const shownFolders = (chosen: string | undefined, recent: readonly string[]) =>
  [...new Set([...(chosen ? [chosen] : []), ...recent])].slice(0, SHOWN_FOLDERS)

/**
 * Cuts at the last place where the name occurs, so /app/app gives /app. The separator at the end
 * goes too, unless it is the whole rest: /app gives / and not an empty text.
 */
const parentOf = (path: string) => path.slice(0, path.lastIndexOf(baseName(path))).replace(/(.)[\\/]$/, '$1')

interface FolderRowProps {
  readonly path: string
  readonly isChosen: boolean
  readonly onSelect: () => void
}

/**
 * What is not the path goes on to Row unchanged.
 */
function FolderRow({ path, ...row }: FolderRowProps) {
  return (
    <Row icon={<Folder size={14} />} {...row}>
      <span className={styles.name}>{baseName(path)}</span>
      <span className={styles.path}>
        <bdi>{parentOf(path)}</bdi>
      </span>
    </Row>
  )
}

interface PlaceMenuProps {
  readonly icon: ReactNode
  readonly name: string
  /** Why nothing can be chosen there now. */
  readonly away?: string | undefined
  readonly children: ReactNode
}

/** The folders of another computer, in a menu of their own. */
export function PlaceMenu({ icon, name, away, children }: PlaceMenuProps) {
  // A reason in away disables the trigger and takes the place of the arrow. The test is for
  // undefined, so a place that can be reached must not pass an empty text.
  return (
    <DropdownMenu.Sub>
      <DropdownMenu.SubTrigger className={popup.item} disabled={away !== undefined}>
        <span className={popup.icon}>{icon}</span>
        {name}
        <span className={popup.trailing}>{away ? <small>{away}</small> : <ChevronRight size={14} />}</span>
      </DropdownMenu.SubTrigger>
      <DropdownMenu.Portal>
        <DropdownMenu.SubContent
          sideOffset={4}
          collisionPadding={8}
          loop
          className={classNames(popup.popup, styles.menu)}
        >
          {children}
        </DropdownMenu.SubContent>
      </DropdownMenu.Portal>
    </DropdownMenu.Sub>
  )
}

interface RowProps {
  readonly icon: ReactNode
  /**
   * Left out for rows that start an action, which get no check mark.
   */
  readonly isChosen?: boolean
  readonly onSelect: () => void
  readonly children: ReactNode
}

/**
 * Has to stand inside the content of a Radix dropdown menu, whose context Item needs. The menu
 * closes after onSelect, because nothing here prevents the default.
 */
export function Row({ icon, isChosen = false, onSelect, children }: RowProps) {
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
