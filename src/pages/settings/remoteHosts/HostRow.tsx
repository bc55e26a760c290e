/*
 * Draws one host with its state, the one button that fits this state, and a menu for the rest. The
 * row keeps no state of its own: connecting, disconnecting and trusting a key go to the bridge,
 * and the outcome shows once the parent passes a newer host. Removing is different, as its answer
 * is the new list, which goes up through onRemoved. Failures become notices, except those of
 * connecting, which the host itself carries.
 */
import type { HostKeyMismatch, RemoteHostList, RemoteHostView } from '@marnu/maker-shared/remoteHosts/hosts'
import { Ellipsis } from 'lucide-react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'
import { BothKeys } from './BothKeys'
import { addressOf, colourOf, explainFailure, nameOf } from './hostWords'
import styles from './remoteHosts.module.css'

const { remoteSsh } = hostBridge

interface HostRowProps {
  readonly host: RemoteHostView
  readonly onEdit: () => void
  readonly onBrowse: () => void
  readonly onReadLog: () => void
  /**
   * Gets the list that removeHost answers with, in which this row's host should be gone.
   */
  readonly onRemoved: (list: RemoteHostList) => void
}

export function HostRow({ host, onEdit, onBrowse, onReadLog, onRemoved }: HostRowProps) {
  const t = useText()
  const { id, status, lastError, hostKeyMismatch, managedByMarnu, agentProxyTunnel: tunnel } = host
  const name = nameOf(host)
  const colour = colourOf(status)
  // The tunnel is worth a word only on a ready host, and only in these two phases. Otherwise this
  // is undefined and the hint leaves it out: a ready host with a failed tunnel gets the text
  // settings.remote.proxy.error as its third part.
  const proxy =
    status === 'ready' && (tunnel?.phase === 'active' || tunnel?.phase === 'error') ? tunnel.phase : undefined
  // For failures that have no place in the row.
  const tell = (failure: unknown) => void notices.error(explainFailure(t, failure))
  // Why it fails stands in the row.
  const connect = () => void remoteSsh.connect(id).catch(() => undefined)

  // Offered in the menu only for hosts that are managed here.
  const remove = async () => {
    const isSure = await confirm({
      title: t('settings.remote.removeQuestion', { name }),
      description: t('settings.remote.removeText'),
      confirmText: t('settings.remote.removeConfirm'),
      destructive: true,
    })
    // As the second argument of then, tell hears of a failed removal only, not of an error thrown
    // inside onRemoved.
    if (isSure) remoteSsh.removeHost(id).then(onRemoved, tell)
  }
  // Takes the mismatch as an argument, so that the keys shown and the keys trusted are the same
  // even if the host changes while the question is open.
  const lookAtKeys = async (seen: HostKeyMismatch) => {
    const isTrusted = await confirm({
      title: t('settings.remote.key.question', { name }),
      description: <BothKeys seen={seen} />,
      confirmText: t('settings.remote.key.trust'),
      destructive: true,
      mustBeRead: true,
    })
    // Connecting has to wait until the key is trusted, or the old mismatch would still stand in
    // its way. If trusting fails, no connection is tried.
    if (isTrusted) remoteSsh.trustHostKey(id, seen).then(connect, tell)
  }
  // The order of the cases matters: a key mismatch comes before any status, so the user has to
  // look at the keys before Connect is offered again. A reconnecting host gets Disconnect, which
  // is the way to stop it. Likewise the changed key hides lastError, which otherwise shows only
  // with the status 'failed'.
  return (
    <SettingRow
      label={
        <span className={styles.name}>
          <span data-status={colour} className={styles.dot} />
          {name}
        </span>
      }
      hint={[addressOf(host), t(`remote.status.${status}`), proxy && t(`settings.remote.proxy.${proxy}`)]
        .filter(Boolean)
        .join(' · ')}
      error={hostKeyMismatch ? t('settings.remote.key.changed') : status === 'failed' ? lastError : undefined}
    >
      {(label) => (
        <>
          {hostKeyMismatch ? (
            <Button aria-describedby={label} onClick={() => void lookAtKeys(hostKeyMismatch)}>
              {t('settings.remote.key.look')}
            </Button>
          ) : status === 'ready' || status === 'reconnecting' ? (
            <Button aria-describedby={label} onClick={() => void remoteSsh.disconnect(id).catch(tell)}>
              {t('settings.remote.disconnect')}
            </Button>
          ) : (
            <Button aria-describedby={label} busy={colour === 'inProgress'} onClick={connect}>
              {t('settings.remote.connect')}
            </Button>
          )}
          <Menu
            align="end"
            entries={[
              { label: t('settings.remote.files.menu'), onSelect: onBrowse },
              { label: t('settings.remote.edit'), onSelect: onEdit },
              { label: t('settings.remote.installLog.menu'), onSelect: onReadLog },
              ...(managedByMarnu
                ? [
                    { kind: 'separator' as const },
                    { label: t('settings.remote.remove'), danger: true, onSelect: () => void remove() },
                  ]
                : []),
            ]}
          >
            <IconButton label={t('settings.remote.menu', { name })} icon={<Ellipsis size={16} />} />
          </Menu>
        </>
      )}
    </SettingRow>
  )
}
