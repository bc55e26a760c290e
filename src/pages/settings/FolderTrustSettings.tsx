/*
 * Lists the folders whose programs the user has allowed or refused, and lets each answer be
 * withdrawn. The host keeps the answers: they are read on mount, and askAgain swaps the list for
 * what the host says is left. With no answers the group is absent altogether. A folder with
 * allowed programs can show them in a dialog, one folder at a time.
 */
import type { FolderAnswer } from '@marnu/maker-shared/channels'
import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { programName } from '../common/programNames'
import { showFailure, tellFailure } from '../common/tellFailure'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { Dialog } from '../ui/Dialog'
import { notices } from '../ui/notices'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { useDialogExit } from '../ui/useDialogExit'
import styles from './FolderTrustSettings.module.css'
import { focusNear } from './focusNear'

/** What the user has said of the programs that projects bring along, and the way to take it back. */
export function FolderTrustSettings() {
  const t = useText()
  const [answers, setAnswers] = useState<readonly FolderAnswer[]>([])
  const [shown, setShown] = useState<FolderAnswer | null>(null)
  const rows = useRef<HTMLDivElement>(null)
  useEffect(() => {
    hostBridge.folderTrust.list().then(setAnswers, showFailure)
  }, [])
  if (!answers.length) return null

  const askAgain = async ({ folder }: FolderAnswer) => {
    // Looked up before the request, while the folder is still in the list.
    const place = answers.findIndex((answer) => answer.folder === folder)
    await tellFailure(async () => {
      const left = await hostBridge.folderTrust.askAgain(folder)
      // Puts the shortened list into the DOM at once. Left to React's own timing, the row just
      // withdrawn could still be there when focusNear looks for a button.
      flushSync(() => setAnswers(left))
      notices.info(t('settings.folders.willAsk'))
    })
    // The pressed button vanishes with its row and would take the keyboard focus along. Its old
    // index serves as the place to look: with the second of three rows withdrawn, place is 1,
    // where the former third row now stands. Once the last answer is gone, the ref is null, as
    // nothing is rendered.
    focusNear(rows.current, '[data-ask-again]', place)
  }
  return (
    <div ref={rows}>
      <SettingGroup title={t('settings.folders.title')} hint={t('settings.folders.hint')}>
        {answers.map((answer) => {
          const { folder, allowed, refused } = answer
          // Two allowed and one refused give 'some', and refusals alone give 'refused'. An answer
          // without refusals counts as 'allowed'.
          const said = refused.length ? (allowed.length ? 'some' : 'refused') : 'allowed'
          return (
            <SettingRow
              key={folder}
              label={<span className={styles.folder}>{visibleText(folder)}</span>}
              hint={t(`settings.folders.${said}`)}
            >
              {(label) => (
                <>
                  {allowed.length > 0 && (
                    <Button variant="quiet" aria-describedby={label} onClick={() => setShown(answer)}>
                      {t('settings.folders.show')}
                    </Button>
                  )}
                  <Button data-ask-again aria-describedby={label} onClick={() => void askAgain(answer)}>
                    {t('settings.folders.askAgain')}
                  </Button>
                </>
              )}
            </SettingRow>
          )
        })}
      </SettingGroup>
      {shown && <AllowedPrograms answer={shown} onClosed={() => setShown(null)} />}
    </div>
  )
}

/**
 * Mounted only while an answer is shown; its dismissal clears that answer in the parent, which
 * unmounts it.
 */
function AllowedPrograms({ answer, onClosed }: { readonly answer: FolderAnswer; readonly onClosed: () => void }) {
  const t = useText()
  const exit = useDialogExit()
  // The list items take kind, name and command together as their key, so that programs which share
  // a name are told apart.
  return (
    <Dialog
      exit={exit}
      title={t('settings.folders.show')}
      description={visibleText(answer.folder)}
      width={560}
      onDismissed={onClosed}
    >
      <ul className={styles.programs}>
        {answer.allowed.map((program) => (
          <li key={`${program.kind} ${program.name} ${program.command}`}>
            {programName(t, program)}
            <pre data-selectable>{visibleText(program.command)}</pre>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
