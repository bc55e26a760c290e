/*
 * Picks what the file panel of a session shows: nothing while its working directory is undefined,
 * a notice when it is empty, and otherwise the panel.
 */
import { FolderSearch } from 'lucide-react'
import type { RightPanelProps } from '../../rightPanels'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { EmptyState } from '../../ui/EmptyState'
import { FilePanel } from './FilePanel'

/** The files of a session's working directory. */
export default function FileBrowserBody({ sessionId, tab }: RightPanelProps) {
  const t = useText()
  const workdir = useSession(sessionId, ({ row }) => row?.workingDir)
  if (workdir === undefined) return null
  if (!workdir) {
    return <EmptyState compact icon={<FolderSearch size={24} />} title={t('rightSidebar.fileBrowser.noWorkdir')} />
  }
  // With both values in the key, another session or directory mounts a new panel, so no state is
  // carried over.
  return <FilePanel key={`${sessionId} ${workdir}`} sessionId={sessionId} tab={tab} workdir={workdir} />
}
