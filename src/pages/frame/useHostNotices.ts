/*
 * Turns four kinds of host news into notices: an unreachable provider, a failed schedule,
 * schedules that came with a project, and a large database. Each has its own effect, which returns
 * the host's unsubscribe function as its cleanup. All but the network warning are left to the main
 * window, and offer a button that leads to the matching screen.
 */
import type { DatabaseSizeWarningStatus } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { useEffect } from 'react'
import { hostBridge } from '../host'
import { GIGABYTE, sizeLabel } from '../sizeLabels'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { isMainWindow } from './boot/isMainWindow'

/** Shows what the host has to tell about the network and the disk. */
export function useHostNotices(openStorageSettings: () => void, openSchedules: () => void): void {
  useEffect(
    () => hostBridge.onTransientNetworkError(() => notices.warning(translate('hostNotices.providerUnreachable'))),
    [],
  )
  useEffect(
    () =>
      // Of the others their session tells.
      hostBridge.schedules.onNews(({ name, kind, sessionId }) => {
        // A failure with a session is left to that session, so only one without a session is told
        // here.
        if (!isMainWindow || kind !== 'failed' || sessionId) return
        notices.error(translate('schedules.news.failedNamed', { name }), {
          label: translate('schedules.news.show'),
          onSelect: openSchedules,
        })
      }),
    [openSchedules],
  )
  useEffect(
    () =>
      hostBridge.schedules.onProjectNews(({ workingDir, isFirstTime, ...summary }) => {
        if (!isMainWindow) return
        const projectName = baseName(workingDir)
        const key = isFirstTime ? 'schedules.project.installed' : 'schedules.project.updated'
        notices.info(translate(key, { projectName, summary: translate('schedules.project.summary', summary) }), {
          label: translate('schedules.news.show'),
          onSelect: openSchedules,
        })
      }),
    [openSchedules],
  )
  useEffect(() => {
    // Once, and in one window.
    if (!isMainWindow) return
    const { getStatus, onChanged } = hostBridge.localDb.databaseSizeWarning
    // Shared by the event and the query below: whichever brings a known size first decides, and
    // the other is ignored.
    let isJudged = false
    const judge = ({ databaseBytes, thresholdGiB, disabled }: DatabaseSizeWarningStatus) => {
      // A size of null settles nothing, so a later change can still be judged.
      if (isJudged || databaseBytes === null) return
      isJudged = true
      // A database of exactly the threshold gives no warning; one byte more does.
      if (disabled || databaseBytes <= thresholdGiB * GIGABYTE) return
      notices.warning(translate('hostNotices.databaseLarge', { size: sizeLabel(databaseBytes) }), {
        label: translate('sidebar.settings'),
        onSelect: openStorageSettings,
      })
    }
    // The size is known only a moment after the start.
    const stop = onChanged(judge)
    // Asked after subscribing, so that a size that becomes known in between isn't missed.
    getStatus().then(judge, () => {}) // without the size there is nothing to warn of
    return stop
  }, [openStorageSettings])
}
