/*
 * Turns the choices made in the dialog into a scan, shows what it counts, and gives its id to the
 * host to be carried out. The age and the box for active tasks feed useSlimmingScan, so changing
 * either asks for a new scan, while the backup and its folder are read only when scheduling. The
 * restart button stays disabled until there is a scan for the present choice and isWorthwhile
 * accepts it. Found uses the same test, so the text and the button agree.
 */
import { ARCHIVE_AGES, type ArchiveAge, type SlimmingScan } from '@marnu/maker-shared/channels'
import { useId, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { sizeLabel } from '../../sizeLabels'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { confirm } from '../../ui/confirm'
import { Dialog } from '../../ui/Dialog'
import { notices } from '../../ui/notices'
import { Select } from '../../ui/Select'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './SlimmingDialog.module.css'
import { useSlimmingScan } from './useSlimmingScan'

/** Less is not worth a restart. */
const WORTHWHILE_BYTES = 5 * 2 ** 20

/** Which sessions go, and what is won by it. The host does it while the app starts again. */
export function SlimmingDialog({ onClosed }: { readonly onClosed: () => void }) {
  const t = useText()
  const exit = useDialogExit()
  const ageLabel = useId()
  // The select deals in strings, so its value is matched back to an entry of ARCHIVE_AGES. A value
  // that matches none leaves the age as it is.
  const [archiveAgeMonths, setAge] = useState<ArchiveAge>(6)
  const [includeActiveTasks, setIncludeActive] = useState(false)
  const [hasBackup, setBackup] = useState(false)
  // The path is there to be shown; the grant id is what goes to the host.
  const [folder, setFolder] = useState<{ readonly grantId: string; readonly path: string } | null>(null)
  const [isScheduling, setScheduling] = useState(false)
  const { scan, failure } = useSlimmingScan({ archiveAgeMonths, includeActiveTasks })
  const { maintenance } = hostBridge.localDb

  // Only ticking the box asks first; unticking takes effect at once. The box is driven by
  // includeActiveTasks, so after a refusal it stays unticked and no new scan is asked for.
  const changeIncluded = async (include: boolean) => {
    const isSure =
      !include ||
      (await confirm({
        title: t('storage.slimming.includeActiveTitle'),
        description: t('storage.slimming.includeActiveText'),
        confirmText: t('storage.slimming.includeActiveConfirm'),
      }))
    if (isSure) setIncludeActive(include)
  }
  const chooseFolder = async () => {
    await tellFailure(async () => {
      // An answer of null or undefined keeps the folder that was chosen before.
      setFolder((await maintenance.chooseBackupDirectory()) ?? folder)
    })
  }
  // Takes the scan that was on the page when the button was pressed, so what is scheduled is what
  // the user saw counted.
  const schedule = async ({ scanId }: SlimmingScan) => {
    setScheduling(true)
    try {
      // The folder goes along only while the backup box is ticked: one chosen earlier stays in the
      // state after unticking but is not sent. Ticked without a folder, the request has
      // backupEnabled true and no grant id.
      const { scheduled } = await maintenance.schedule({
        scanId,
        backupEnabled: hasBackup,
        ...(hasBackup && folder && { backupDirectoryGrantId: folder.grantId }),
      })
      // The window closes with the app.
      if (scheduled) return
    } catch (error) {
      // The dialog stays open after a failure, with its choices intact, so the user can try again.
      notices.error(describeFailure(error))
    }
    // Reached when the host did not schedule or the call failed. After a success the return above
    // skips this, and the button stays busy until the app is gone.
    setScheduling(false)
  }

  return (
    <Dialog
      exit={exit}
      width={520}
      title={t('storage.slimming.title')}
      description={t('storage.slimming.text')}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button
            variant="danger"
            busy={isScheduling}
            disabled={!scan || !isWorthwhile(scan)}
            onClick={() => scan && void schedule(scan)}
          >
            {t('storage.slimming.restart')}
          </Button>
        </>
      }
    >
      <div className={styles.age}>
        <span id={ageLabel}>{t('storage.slimming.age')}</span>
        <Select
          aria-labelledby={ageLabel}
          value={String(archiveAgeMonths)}
          onValueChange={(value) => setAge(ARCHIVE_AGES.find((age) => String(age) === value) ?? archiveAgeMonths)}
          options={ARCHIVE_AGES.map((age) => ({ value: String(age), label: t(`storage.slimming.ages.${age}`) }))}
        />
      </div>
      <div className={styles.choice}>
        <Checkbox
          label={t('storage.slimming.includeActive')}
          checked={includeActiveTasks}
          onCheckedChange={(include) => void changeIncluded(include)}
        />
      </div>
      <div className={styles.choice}>
        <Checkbox label={t('storage.slimming.backup')} checked={hasBackup} onCheckedChange={setBackup} />
        {hasBackup && (
          <div className={styles.backup}>
            <p>{folder?.path ?? t('storage.slimming.backupHint')}</p>
            <Button size="small" onClick={() => void chooseFolder()}>
              {t('storage.slimming.chooseFolder')}
            </Button>
          </div>
        )}
      </div>
      <div className={styles.found} aria-live="polite">
        {failure ? <p role="alert">{failure}</p> : scan ? <Found scan={scan} /> : <Spinner />}
      </div>
    </Dialog>
  )
}

/**
 * Lists what the scan counted, or one sentence when it is not worth a restart.
 */
function Found({ scan }: { readonly scan: SlimmingScan }) {
  const t = useText()
  if (!isWorthwhile(scan)) return <p>{t('storage.slimming.nothing')}</p>
  const { archivedTaskCount, activeTaskCount, deletedTaskCount, reclaimableBytes } = scan
  // Counts of zero are dropped when the rows are drawn. The last value is a text, so it never
  // equals 0 and its row stays: counts of 3, 0 and 1 give the archived row, the deleted row and
  // the row for the freed space.
  const facts = [
    [t('storage.slimming.archivedTasks'), archivedTaskCount],
    [t('storage.slimming.activeTasks'), activeTaskCount],
    [t('storage.slimming.deletedTasks'), deletedTaskCount],
    [t('storage.slimming.frees'), t('storage.slimming.about', { size: sizeLabel(reclaimableBytes) })],
  ] as const
  return (
    <dl>
      {facts.map(
        ([name, value]) =>
          value !== 0 && (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  )
}

/**
 * A single task is enough, however few bytes it frees. Without tasks the bytes must exceed the
 * limit of 5 * 1,048,576 = 5,242,880; exactly that many is still too little. Being a const, it
 * exists only once the module has run to its end, which is soon enough because it is called only
 * while rendering.
 */
const isWorthwhile = ({ archivedTaskCount, activeTaskCount, deletedTaskCount, reclaimableBytes }: SlimmingScan) =>
  archivedTaskCount + activeTaskCount + deletedTaskCount > 0 || reclaimableBytes > WORTHWHILE_BYTES
