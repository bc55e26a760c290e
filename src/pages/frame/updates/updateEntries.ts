import { checkForUpdatesWithNotice } from '../../common/updates/checkForUpdates'
import { releaseNotes } from '../../common/updates/openReleaseNotes'
import { offersUpdates } from '../../common/updates/updateStatus'
import { hostBridge } from '../../host'
import type { Translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'

/** What the menu of the app has about new versions; nothing where there can be none. */
export const updateEntries = (t: Translate): readonly MenuEntry[] =>
  offersUpdates
    ? [
        { label: t('update.whatsNew'), onSelect: () => releaseNotes.open(hostBridge.appVersion) },
        { label: t('update.check'), onSelect: () => void checkForUpdatesWithNotice(t) },
      ]
    : []
