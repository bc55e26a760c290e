/*
 * Lists the tool servers that the host reports and opens one dialog both for adding and for
 * editing. The list is kept nowhere else: after a save or a removal it is read from the host
 * again. A failed read, an empty list and a filled list each have their own view, and `OwnTools`
 * follows below in all of these cases.
 */
import type { CustomToolServer } from '@marnu/maker-shared/channels'
import { Wrench } from 'lucide-react'
import { useRef, useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { SettingGroup } from '../../ui/SettingRow'
import { OwnTools } from './OwnTools'
import { ServerDialog } from './ServerDialog'
import { ServerRow } from './ServerRow'
import styles from './toolServers.module.css'

/** The servers of tools that the user adds for all agents. */
export function ToolServerSettings() {
  const t = useText()
  // Until the first answer `servers` is undefined, so neither the empty state nor the list shows
  // and nobody is told too early that there are no servers.
  const { answer: servers, failure, read } = useHostAnswer(hostBridge.toolServers.list)
  // Undefined keeps the dialog unmounted, 'new' opens it without a server, and a server opens it
  // for editing that one.
  const [edited, setEdited] = useState<CustomToolServer | 'new'>()
  const add = useRef<HTMLButtonElement>(null)

  // One element for two places, the empty state and the head of the list. Their conditions (length
  // 0, length above 0) exclude each other, so the ref never has two buttons to choose from.
  const addButton = (
    <Button ref={add} onClick={() => setEdited('new')}>
      {t('toolServers.add')}
    </Button>
  )
  return (
    <>
      <p className={styles.intro}>{t('toolServers.intro')}</p>
      {failure && (
        <div role="alert">
          <EmptyState
            compact
            title={t('toolServers.notRead')}
            text={failure}
            actions={<Button onClick={() => void read()}>{t('toolServers.again')}</Button>}
          />
        </div>
      )}
      {!failure && servers?.length === 0 && (
        <EmptyState
          icon={<Wrench size={28} />}
          title={t('toolServers.empty')}
          text={t('toolServers.emptyText')}
          actions={addButton}
        />
      )}
      {servers && servers.length > 0 && (
        <SettingGroup title={t('toolServers.list')} action={addButton}>
          {servers.map((server) => (
            <ServerRow
              key={server.id}
              server={server}
              onEdit={() => setEdited(server)}
              onRemoved={async () => {
                // The focus has to wait for the new list. When the last server goes, the button
                // moves from the list into the empty state, and a button focused before that would
                // vanish along with the focus.
                await read()
                add.current?.focus()
              }}
            />
          ))}
        </SettingGroup>
      )}
      <OwnTools />
      {edited && (
        <ServerDialog
          server={edited === 'new' ? undefined : edited}
          onSaved={() => void read()}
          onClosed={() => setEdited(undefined)}
        />
      )}
    </>
  )
}
