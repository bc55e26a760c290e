import { baseName } from '@marnu/maker-shared/paths'
import { FolderPen, FolderSearch, X } from 'lucide-react'
import { changeNewSessionDraft, type ExtraFolder } from '../../stores/newSessionDraft'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import chip from '../chip.module.css'
import styles from './ExtraFolderList.module.css'

interface ExtraFolderListProps {
  readonly folders: readonly ExtraFolder[]
  readonly onRemoved: () => void
}

/** The folders that the next session may use besides its own. */
export function ExtraFolderList({ folders, onRemoved }: ExtraFolderListProps) {
  const t = useText()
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
            onClick={() => {
              changeNewSessionDraft({ extraFolders: folders.filter((folder) => folder.path !== path) })
              onRemoved()
            }}
          >
            <X size={12} />
          </button>
        </li>
      ))}
    </ul>
  )
}
