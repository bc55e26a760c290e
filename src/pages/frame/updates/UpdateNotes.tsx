/*
 * Compares the running version with the one stored at the last start, and offers the release notes
 * in a notice when they differ. The notice and other places open the notes through the
 * releaseNotes store, whose version decides whether the dialog is drawn here.
 */
import { isRecord } from '@marnu/maker-shared/records'
import { lazy, Suspense, useEffect } from 'react'
import { releaseNotes } from '../../common/updates/openReleaseNotes'
import { offersUpdates } from '../../common/updates/updateStatus'
import { hostBridge } from '../../host'
import { LocalPreference } from '../../stores/LocalPreference'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { useStore } from '../../ui/useStore'
import { isMainWindow } from '../boot/isMainWindow'

/**
 * The dialog is loaded when it is first drawn. lazy wants a default export, so the named one is
 * put in its place.
 */
const ReleaseNotesDialog = lazy(async () => ({
  default: (await import('../../common/updates/ReleaseNotesDialog')).ReleaseNotesDialog,
}))

/** Null before the first start. */
const lastVersion = new LocalPreference<{ readonly version: string } | null>('lastAppVersion', (stored) =>
  isRecord(stored) && typeof stored.version === 'string' ? { version: stored.version } : null,
)

/** Shows what is new, and says once that the app is another one than last time. */
export function UpdateNotes() {
  const version = useStore(releaseNotes)
  useEffect(() => {
    if (!isMainWindow || !offersUpdates) return
    const { appVersion } = hostBridge
    const before = lastVersion.getSnapshot()
    if (before?.version === appVersion) return
    // Is stored before the check below, so that a first start leaves a version behind too, and the
    // next start with the same one stays silent.
    lastVersion.set({ version: appVersion })
    if (!before) return
    notices.success(translate('update.updated', { version: appVersion }), {
      label: translate('update.whatsNew'),
      onSelect: () => releaseNotes.open(appVersion),
    })
  }, [])
  return (
    version && (
      <Suspense>
        <ReleaseNotesDialog key={version} version={version} onClosed={releaseNotes.close} />
      </Suspense>
    )
  )
}
