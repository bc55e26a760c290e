/*
 * Lets the user choose a folder: by a plain button while there is none, and by a menu of the
 * current and the recent ones after that. The menu and the system's dialog both end in onChoose.
 * The choice is not kept here, so the button shows a new folder only once the parent passes it
 * back in.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { ChevronDown, Folder, FolderOpen } from 'lucide-react'
import { pickOnce } from '../../common/pickOnce'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Menu } from '../../ui/Menu'
import styles from './customizations.module.css'

/** More would be a list to read. */
const SHOWN_FOLDERS = 12

interface FolderChoiceProps {
  readonly folder: string | undefined
  readonly recent: readonly string[]
  readonly onChoose: (folder: string) => void
}

/** The folders of earlier sessions, and any other. */
export function FolderChoice({ folder, recent, onChoose }: FolderChoiceProps) {
  const t = useText()
  const pick = async () => {
    await tellFailure(async () => {
      const { path } = await pickOnce(() => hostBridge.dialog.showOpenDirectory(folder ? { defaultPath: folder } : {}))
      // Without a path nothing is reported, so the earlier choice stays.
      if (path) onChoose(path)
    })
  }
  if (!folder) {
    return (
      <Button icon={<FolderOpen size={14} />} onClick={() => void pick()}>
        {t('newSession.folder.choose')}
      </Button>
    )
  }
  // The current folder goes first and the Set drops its second mention: folder b with recent a, b
  // gives b, a. The cut comes last, so it can never take away the current one.
  const folders = [...new Set([folder, ...recent])].slice(0, SHOWN_FOLDERS)
  const name = baseName(folder)
  return (
    <Menu
      align="end"
      entries={[
        ...folders.map((path) => ({
          label: baseName(path),
          icon: <Folder size={14} />,
          checked: path === folder,
          onSelect: () => onChoose(path),
        })),
        { kind: 'separator' },
        { label: t('newSession.folder.other'), icon: <FolderOpen size={14} />, onSelect: () => void pick() },
      ]}
    >
      <Button
        title={folder}
        aria-label={`${t('customizations.folder')}: ${name}`}
        icon={<Folder size={14} />}
        className={styles.folder}
      >
        <span>{name}</span>
        <ChevronDown size={13} />
      </Button>
    </Menu>
  )
}
