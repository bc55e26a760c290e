/*
 * Draws each extra folder as a chip with its name, its kind of access and a button that hands it
 * to onRemove.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { FolderPen, FolderSearch, X } from 'lucide-react'
import type { ExtraFolder } from '../../stores/newSessionDraft'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import chip from '../chip.module.css'
import styles from './ExtraFolderList.module.css'

interface ExtraFolderListProps {
  /**
   * No path may occur twice, since it is the React key of its chip.
   */
  readonly folders: readonly ExtraFolder[]
  /**
   * Gets a new object with the same path and access, so the owner has to find the folder by its
   * path and not by identity.
   */
  readonly onRemove: (folder: ExtraFolder) => void
}

/** The folders that a session may use besides its own. */
export function ExtraFolderList({ folders, onRemove }: ExtraFolderListProps) {
  const t = useText()
  // Chips show just the last part of a path: /a/src and /b/src both read src, and the title tells
  // them apart.
  return (
    <ul aria-label={t('newSession.extra.list')} className={styles.folders}>
      {folders.map(({ path, isWritable }) => (
        <li key={path} title={path} className={classNames(chip.chip, styles.folder)}>
          {isWritable ? <FolderPen size={14} /> : <FolderSearch size={14} />}
          <span className={styles.name}>{baseName(path)}</span>
          <span className={styles.access}>{t(isWritable ? 'newSession.extra.write' : 'newSession.extra.read')}</span>
          <button
            type="button"
            aria-label={t('newSession.extra.remove', { name: baseName(path) })}
            onClick={() => onRemove({ path, isWritable })}
          >
            <X size={12} />
          </button>
        </li>
      ))}
    </ul>
  )
}
