/*
 * Shows the installation log of one host, read once and then extended by the events that arrive
 * while the dialog is open.
 */
import { addToInstallLog } from '@marnu/maker-shared/remoteHosts/install'
import { useEffect, useState } from 'react'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './remoteHosts.module.css'

const { remoteSsh } = hostBridge

interface InstallLogProps {
  readonly hostId: string
  readonly name: string
  readonly onClosed: () => void
}

/** What the last installation on a host has told; it grows while that goes on. */
export function InstallLog({ hostId, name, onClosed }: InstallLogProps) {
  const t = useText()
  const exit = useDialogExit()
  // Undefined until the log is read, which keeps "not here yet" apart from an empty log; only the
  // latter gets the note.
  const [lines, setLines] = useState<readonly string[]>()
  const [failure, setFailure] = useState<string>()
  // Listening starts before reading, so no event can fall between the two.
  useEffect(() => {
    // What is told before the log is here stands in it.
    const stop = remoteSsh.onInstall((install) => {
      // Events of all hosts arrive here, hence the comparison. Before the log is read, known is
      // undefined and stays so.
      if (install.hostId === hostId) setLines((known) => known && addToInstallLog(known, install.event))
    })
    // After a failure the lines stay undefined, so later events add nothing and the dialog shows
    // the error alone.
    remoteSsh.readInstallLog(hostId).then(setLines, (error: unknown) => setFailure(describeFailure(error)))
    return stop
  }, [hostId])
  return (
    <Dialog exit={exit} width={640} title={t('settings.remote.installLog.title', { name })} onDismissed={onClosed}>
      {failure && (
        <p role="alert" className={styles.problem}>
          {failure}
        </p>
      )}
      {lines?.length === 0 && <p className={styles.note}>{t('settings.remote.installLog.empty')}</p>}
      {lines && lines.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keyboard.
        <pre tabIndex={0} className={styles.log}>
          {lines.map(visibleText).join('\n')}
        </pre>
      )}
    </Dialog>
  )
}
