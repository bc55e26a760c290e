import { useCallback } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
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
  const { answer: lines, failure } = useHostAnswer(
    useCallback(() => remoteSsh.readInstallLog(hostId), [hostId]),
    remoteSsh.onInstall,
  )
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
