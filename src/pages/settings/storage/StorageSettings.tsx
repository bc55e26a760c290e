/*
 * Gathers the rows about used space and opens the slimming dialog from the first of them. The
 * dialog is mounted only while isSlimming is set, so its choices start afresh at each opening. The
 * rows for copies and media each measure through the host, delete on request, tell how much was
 * freed and then measure again. Both run the deletion through useOneAtATime, which gives each row
 * a busy state of its own.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../common/settingsPath'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { sizeLabel } from '../../sizeLabels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { DatabaseSizeRows } from './DatabaseSizeRows'
import { SlimmingDialog } from './SlimmingDialog'

/** What takes space, and how it is freed. */
export function StorageSettings() {
  const t = useText()
  // Used with replace below, so the worktrees page takes this page's place in the history and
  // going back does not land here again.
  const navigate = useNavigate()
  const [isSlimming, setSlimming] = useState(false)
  return (
    <SettingGroup title={t('storage.title')}>
      <DatabaseSizeRows onMakeRoom={() => setSlimming(true)} />
      <CopiesRow />
      <MediaRow />
      <SettingRow label={t('storage.worktrees')} hint={t('storage.worktreesHint')}>
        {(label) => (
          <Button aria-describedby={label} onClick={() => void navigate(settingsPath('worktrees'), { replace: true })}>
            {t('storage.show')}
          </Button>
        )}
      </SettingRow>
      {isSlimming && <SlimmingDialog onClosed={() => setSlimming(false)} />}
    </SettingGroup>
  )
}

/** Earlier states of the database. Without one there is no row. */
function CopiesRow() {
  // The hooks must all stand above the early return, since React needs them in the same order at
  // each render, with or without a row.
  const t = useText()
  const { measureCopies, removeCopies } = hostBridge.localDb.maintenance
  const { answer: copies, read } = useHostAnswer(measureCopies)
  const { isBusy, run } = useOneAtATime()
  // Covers both an answer still to come and a count of zero.
  if (!copies?.count) return null
  // The question is asked inside the work given to run, so the button is already busy while it is
  // open.
  const remove = async () => {
    const isSure = await confirm({
      title: t('storage.deleteCopiesTitle'),
      description: t('storage.deleteCopiesText'),
      confirmText: t('storage.delete'),
      destructive: true,
    })
    if (!isSure) return
    // The host answers with what is left, which need not be nothing: 300 MB before and 20 MB left
    // are told as 280 MB freed.
    const left = await removeCopies()
    notices.success(t('storage.freed', { size: sizeLabel(copies.bytes - left.bytes) }))
    // Until this answer comes, copies still holds the old figures; with none left the row then
    // goes away.
    await read()
  }
  return (
    <SettingRow label={t('storage.copies')} hint={t('storage.copiesHint')}>
      {(label) => (
        <>
          <span>{sizeLabel(copies.bytes)}</span>
          <Button busy={isBusy} aria-describedby={label} onClick={() => void run(remove)}>
            {t('storage.deleteCopies')}
          </Button>
        </>
      )}
    </SettingRow>
  )
}

/**
 * Stands in until the unused media are known, so there is neither a hint nor a button before that.
 */
const NOTHING = { count: 0, bytes: 0 }

function MediaRow() {
  const t = useText()
  const { readUsage, readUnused, freeUnused } = hostBridge.mediaStore
  const { answer: media, read } = useHostAnswer(readUsage)
  const { answer: unused = NOTHING, read: readUnusedAgain } = useHostAnswer(readUnused)
  const { isBusy, run } = useOneAtATime()
  // Only the total decides about the row. Media that are all in use still show their size, just
  // without the button.
  if (!media?.count) return null
  const free = async () => {
    // Here the host tells what it freed, so nothing has to be subtracted.
    const { bytes } = await freeUnused()
    notices.success(t('storage.freed', { size: sizeLabel(bytes) }))
    // Freeing changes the total as well as the unused part, so both are read again, side by side.
    // The button stays busy until both are there.
    await Promise.all([read(), readUnusedAgain()])
  }
  return (
    <SettingRow
      label={t('storage.media')}
      hint={unused.count > 0 && t('storage.mediaUnused', { size: sizeLabel(unused.bytes) })}
    >
      {(label) => (
        <>
          <span>{sizeLabel(media.bytes)}</span>
          {unused.count > 0 && (
            <Button busy={isBusy} aria-describedby={label} onClick={() => void run(free)}>
              {t('storage.deleteUnused')}
            </Button>
          )}
        </>
      )}
    </SettingRow>
  )
}

/** What fails is told. */
function useOneAtATime() {
  // The state belongs to the component that calls the hook, so a deletion in one row leaves the
  // button of the other alone.
  const [isBusy, setBusy] = useState(false)
  // Takes a function and not a promise, so that the busy state is set before the work begins.
  const run = async (work: () => Promise<void>) => {
    setBusy(true)
    await tellFailure(work)
    setBusy(false)
  }
  return { isBusy, run }
}
