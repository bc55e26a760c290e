/*
 * Offers the actions that touch the whole tree behind one button. New file and new folder are only
 * passed on through onCreate, while collapse and refresh go straight to the given store. The two
 * checkable entries leave that store alone and write to treeChoices, which this component also
 * reads, so their check marks follow from the shared choices.
 */
import type { FileKind } from '@marnu/maker-shared/channels'
import { ChevronsDownUp, Ellipsis, EyeOff, FilePlus, FileText, FolderPlus, RefreshCw } from 'lucide-react'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { Menu } from '../../../ui/Menu'
import { useStore } from '../../../ui/useStore'
import { treeChoices } from '../panelMemory'
import type { FileTreeStore } from './FileTreeStore'

interface TreeMenuProps {
  readonly store: FileTreeStore
  readonly onCreate: (type: FileKind) => void
}

/** What concerns the tree as a whole. */
export function TreeMenu({ store, onCreate }: TreeMenuProps) {
  const t = useText()
  const choices = useStore(treeChoices)
  const { showIgnored, docMode } = choices
  return (
    <Menu
      align="end"
      entries={[
        {
          label: t('ccAgent.workdirBrowse.treeAction.newFile'),
          icon: <FilePlus size={14} />,
          onSelect: () => onCreate('file'),
        },
        {
          label: t('ccAgent.workdirBrowse.treeAction.newFolder'),
          icon: <FolderPlus size={14} />,
          onSelect: () => onCreate('directory'),
        },
        { kind: 'separator' },
        {
          label: t('ccAgent.workdirBrowse.treeAction.showIgnored'),
          icon: <EyeOff size={14} />,
          checked: showIgnored,
          // The whole value is set at once, so the other choices are spread in first; without
          // that, switching one would drop the rest.
          onSelect: () => treeChoices.set({ ...choices, showIgnored: !showIgnored }),
        },
        {
          label: t('ccAgent.workdirBrowse.treeAction.docsOnly'),
          icon: <FileText size={14} />,
          checked: docMode,
          onSelect: () => treeChoices.set({ ...choices, docMode: !docMode }),
        },
        { kind: 'separator' },
        {
          label: t('ccAgent.workdirBrowse.treeAction.collapseAll'),
          icon: <ChevronsDownUp size={14} />,
          onSelect: store.collapseAll,
        },
        {
          label: t('ccAgent.workdirBrowse.treeAction.refresh'),
          icon: <RefreshCw size={14} />,
          // The promise is dropped on purpose, since the outcome shows in the store's snapshot.
          onSelect: () => void store.refresh(),
        },
      ]}
    >
      <IconButton label={t('ccAgent.workdirBrowse.treeAction.more')} icon={<Ellipsis size={15} />} />
    </Menu>
  )
}
