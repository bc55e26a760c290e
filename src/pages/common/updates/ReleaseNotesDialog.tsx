/*
 * Shows the notes of one version in a dialog and lets the user move to those of other versions.
 * The chosen version is held here and handed both to the picker and to the part that loads the
 * notes. That part is keyed by version, so each choice mounts it anew with fresh state, and an
 * answer for the version before can't show up under the new one.
 */
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { currentLocale, useText } from '../../texts'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { useHostAnswer } from '../useHostAnswer'
import { ReleaseNotesPlaceholder, ReleaseNotesView } from './ReleaseNotesView'
import { ReleaseVersionPicker } from './ReleaseVersionPicker'

interface ReleaseNotesDialogProps {
  readonly version: string
  readonly onClosed: () => void
}

/** What is new in a version, and in those before it. */
export function ReleaseNotesDialog({ version: first, onClosed }: ReleaseNotesDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // The given version only sets the start; from then on the picker decides.
  const [version, setVersion] = useState(first)
  const { answer: versions } = useHostAnswer(hostBridge.listReleaseNotes)
  return (
    <Dialog
      exit={exit}
      width={560}
      title={t('update.notice.title')}
      onDismissed={onClosed}
      actions={
        versions?.length ? (
          <ReleaseVersionPicker
            versions={versions}
            currentVersion={version}
            onSelect={setVersion}
            triggerLabel={`v${version}`}
            triggerAriaLabel={t('update.notice.versions', { version })}
          />
        ) : undefined
      }
    >
      <NotesOf key={version} version={version} />
    </Dialog>
  )
}

function NotesOf({ version }: { readonly version: string }) {
  // Its value is never shown: raising it makes the effect run again for the same version.
  const [tries, setTries] = useState(0)
  /** Undefined until the host has answered. */
  const [notes, setNotes] = useState<Awaited<ReturnType<typeof hostBridge.getReleaseNotes>>>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks again.
  useEffect(() => {
    let isCurrent = true
    // Brings the loading state back on a retry, where null from the failed try would otherwise
    // stay until the new answer.
    setNotes(undefined)
    hostBridge.getReleaseNotes(version).then(
      (found) => isCurrent && setNotes(found),
      () => isCurrent && setNotes(null),
    )
    return () => {
      isCurrent = false
    }
  }, [version, tries])
  // Null stands for a failed request as well as for a host that answers null, and both offer a
  // retry.
  if (notes) return <ReleaseNotesView notes={notes} locale={currentLocale()} />
  return (
    <ReleaseNotesPlaceholder
      version={version}
      isLoading={notes === undefined}
      isError={notes === null}
      onRetry={() => setTries(tries + 1)}
    />
  )
}
