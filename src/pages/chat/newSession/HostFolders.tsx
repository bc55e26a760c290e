import type { HostOnOffer } from '@marnu/maker-shared/channels'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Server } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { ownSessions } from '../../stores/sessions/sessionList'
import popup from '../../ui/popup.module.css'
import { useStore } from '../../ui/useStore'
import { FolderRows, PlaceMenu } from './FolderRows'

const log = createPageLogger('renderer/hosts')

interface HostFoldersProps {
  /** What is chosen now, if that lies on a host. */
  readonly hostId: string | undefined
  readonly folder: string | undefined
  readonly onChoose: (folder: string, hostId: string) => void
  readonly onPick: (host: HostOnOffer) => void
}

/** The SSH hosts in the menu of folders, each with those of earlier sessions. They are asked for as the menu opens. */
export function HostFolders({ hostId, folder, onChoose, onPick }: HostFoldersProps) {
  const [hosts, setHosts] = useState<readonly HostOnOffer[]>([])
  const rows = useStore(ownSessions, (list) => list.rows)
  useEffect(() => {
    hostBridge.sessionHosts.listHosts().then(setHosts, (failure: unknown) => log.warn('the hosts are unknown', failure))
  }, [])
  if (!hosts.length) return null
  return (
    <>
      <DropdownMenu.Separator className={popup.separator} />
      {hosts.map((host) => (
        <PlaceMenu key={host.id} icon={<Server size={14} />} name={host.name}>
          <FolderRows
            recent={foldersOn(host.id, rows)}
            folder={host.id === hostId ? folder : undefined}
            onChoose={(path) => onChoose(path, host.id)}
            onPick={() => onPick(host)}
          />
        </PlaceMenu>
      ))}
    </>
  )
}

/** Of earlier sessions, the last one first. */
const foldersOn = (hostId: string, rows: readonly SessionRow[]): readonly string[] => [
  ...new Set(rows.filter((row) => row.remoteHostId === hostId).map(({ workingDir }) => workingDir)),
]
