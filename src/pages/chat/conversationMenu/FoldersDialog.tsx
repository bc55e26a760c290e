/*
 * Lists the extra folders of a session and lets the user add or remove them, for reading only or
 * for writing too. What is shown comes from the stored session row, while changes go to the
 * agent's side through setExtraDirs and setWritableDirs, which take whole lists. Each change
 * therefore passes through one queue, reads the row afresh, writes the new list and reads the
 * shown row again. The dialog keeps no list of its own.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { useCallback, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { bridgeOf } from '../../host'
import type { ExtraFolder } from '../../stores/newSessionDraft'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { ExtraFolderList } from '../newSession/ExtraFolderList'
import { pickExtraFolder } from '../newSession/extraFolders'
import styles from './FoldersDialog.module.css'

interface FoldersDialogProps {
  readonly sessionId: string
  readonly onClosed: () => void
}

/** The folders that the agent of a session may use besides its own. */
export function FoldersDialog({ sessionId, onClosed }: FoldersDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const { answer: row, read } = useHostAnswer(
    useCallback(() => bridgeOf(sessionId).localDb.sessions.get(sessionId), [sessionId]),
  )
  // Each change begins with what the one before has left.
  const [changes] = useState(createWorkQueue)
  // Until the row has come the lists are empty and the add buttons are disabled.
  const { workingDir = '', extraDirs = [], writableDirs = [] } = row ?? {}
  // A path in both lists appears once, as writable: with a and b readable and b writable, the
  // result is b writable, then a read-only.
  const folders: readonly ExtraFolder[] = [
    ...writableDirs.map((path) => ({ path, isWritable: true })),
    ...extraDirs.filter((path) => !writableDirs.includes(path)).map((path) => ({ path, isWritable: false })),
  ]
  // The work gets the row as it is when its turn comes, not the shown one. If a and b are removed
  // quickly from a, b, c, the second change reads b, c and leaves c; from the shown row it would
  // bring a back.
  const change = (work: (now: SessionRow) => Promise<unknown>) =>
    tellFailure(() =>
      changes(async () => {
        const now = await bridgeOf(sessionId).localDb.sessions.get(sessionId)
        // A session without a row is left alone, but the view is still read again.
        if (now) await work(now)
        await read()
      }),
    )
  const { setExtraDirs, setWritableDirs } = bridgeOf(sessionId).maker
  const remove = ({ path }: ExtraFolder) =>
    change(async ({ extraDirs = [], writableDirs = [] }) => {
      // A path may stand in both lists and has to leave both, or it would stay in the view. A list
      // without it is not written.
      const without = (some: readonly string[]) => some.filter((folder) => folder !== path)
      if (writableDirs.includes(path)) await setWritableDirs(sessionId, without(writableDirs))
      if (extraDirs.includes(path)) await setExtraDirs(sessionId, without(extraDirs))
    })
  const add = (isWritable: boolean) =>
    tellFailure(async () => {
      // The picker is open outside the queue, so it holds up no other change. The shown folders
      // serve the picker only; the lists to write are read after the choice.
      const picked = await pickExtraFolder(t, { workingDir, folders, isWritable, sessionId })
      if (!picked) return
      // The set keeps a folder from being listed twice if it was added in the meantime.
      await change(({ extraDirs = [], writableDirs = [] }) =>
        isWritable
          ? setWritableDirs(sessionId, [...new Set([...writableDirs, picked.path])])
          : setExtraDirs(sessionId, [...new Set([...extraDirs, picked.path])]),
      )
    })
  return (
    <Dialog
      exit={exit}
      title={t('newSession.extra.list')}
      onDismissed={onClosed}
      actions={
        <>
          <Button disabled={!row} onClick={() => void add(false)}>
            {t('newSession.extra.addRead')}
          </Button>
          <Button disabled={!row} onClick={() => void add(true)}>
            {t('newSession.extra.addWrite')}
          </Button>
        </>
      }
    >
      <div className={styles.folders}>
        {folders.length > 0 ? (
          <ExtraFolderList folders={folders} onRemove={(folder) => void remove(folder)} />
        ) : (
          row && <p>{t('newSession.extra.none')}</p>
        )}
      </div>
    </Dialog>
  )
}
