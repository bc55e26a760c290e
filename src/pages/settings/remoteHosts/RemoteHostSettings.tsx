/*
 * Brings together the list of hosts, the list of keys and the dialogs that belong to a host. The
 * hosts come from useRemoteHosts; lists that a save or a removal returns go back there through
 * take, so the rows follow without another read. Each dialog is open as long as its state holds a
 * host, and closing it sets that state to undefined.
 */
import type { RemoteHostView } from '@marnu/maker-shared/remoteHosts/hosts'
import { useRef, useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup } from '../../ui/SettingRow'
import { HostDialog } from './HostDialog'
import { HostFiles } from './HostFiles'
import { HostRow } from './HostRow'
import { nameOf, summarize } from './hostWords'
import { InstallLog } from './InstallLog'
import { KeyList } from './KeyList'
import styles from './remoteHosts.module.css'
import { useRemoteHosts } from './useRemoteHosts'

/** The computers that the user reaches by SSH. */
export function RemoteHostSettings() {
  const t = useText()
  const { list, failure, read, take } = useRemoteHosts()
  // Three cases: undefined shows no dialog, 'new' an empty one, and a host the one to change it.
  const [edited, setEdited] = useState<RemoteHostView | 'new'>()
  // Holds the host as it was when the menu was used, like the states beside it. Later changes of
  // the list do not reach it.
  const [browsed, setBrowsed] = useState<RemoteHostView>()
  const [logged, setLogged] = useState<RemoteHostView>()
  // Takes the focus after a removal.
  const add = useRef<HTMLButtonElement>(null)
  // Undefined until a list is here.
  const summary = list && summarize(t, list.hosts)
  // Not the same as failure: a problem comes inside a list and names a path and a kind, for which
  // there is advice. If both are there, the problem is the one told.
  const problem = list?.problem
  // With a problem, adding is blocked and the summary hidden, but the hosts that the list does
  // hold are still drawn. Reading again is offered in both cases of trouble.
  return (
    <>
      <SettingGroup
        title={t('settings.remote.title')}
        hint={t('settings.remote.hint')}
        action={
          <Button ref={add} disabled={!list || problem !== undefined} onClick={() => setEdited('new')}>
            {t('settings.remote.addHost')}
          </Button>
        }
      >
        {(failure || problem) && (
          <div role="alert" className={styles.problem}>
            <p>
              {t('settings.remote.notRead')}: {problem ? `${problem.message} (${problem.path})` : failure}
            </p>
            {problem && <p className={styles.note}>{t(`settings.remote.recovery.${problem.kind}`)}</p>}
            <Button onClick={() => void read()}>{t('settings.remote.again')}</Button>
          </div>
        )}
        {summary && !problem && (
          <p role="status" className={styles.summary}>
            <span data-status={summary.colour} className={styles.dot} />
            {summary.text}
          </p>
        )}
        {list?.hosts.map((host) => (
          <HostRow
            key={host.id}
            host={host}
            onEdit={() => setEdited(host)}
            onBrowse={() => setBrowsed(host)}
            onReadLog={() => setLogged(host)}
            onRemoved={(next) => {
              // Puts the list without the host in place, which takes its row away.
              take(next)
              // The menu that had the focus goes with the row, so a keyboard user would lose their
              // place without this.
              add.current?.focus()
            }}
          />
        ))}
        {list && list.warnings.length > 0 && (
          <p className={styles.note}>
            {t('settings.remote.leftOut')} {list.warnings.join(' ')}
          </p>
        )}
      </SettingGroup>
      <KeyList />
      {logged && <InstallLog hostId={logged.id} name={nameOf(logged)} onClosed={() => setLogged(undefined)} />}
      {browsed && <HostFiles hostId={browsed.id} name={nameOf(browsed)} onClosed={() => setBrowsed(undefined)} />}
      {edited && (
        <HostDialog host={edited === 'new' ? undefined : edited} onSaved={take} onClosed={() => setEdited(undefined)} />
      )}
    </>
  )
}
