/*
 * Makes the submenu that gives tags to sessions or takes them away, with a last entry that opens
 * the tag editor for the same sessions. Check marks and actions both come from one snapshot of the
 * arrangement, taken when the menu is built.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Tag, Tags } from 'lucide-react'
import { showFailure } from '../../common/tellFailure'
import { sessionPlaces } from '../../host'
import { translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { arrangement, tagsOn } from './arrangement'
import { TagDot, tagLabel } from './TagDots'
import { showTagEditor } from './tagEditorState'

/** Which tags these sessions of one computer have. One that not all of them have is given to the others, too. */
export function tagMenu(rows: readonly SessionRow[]): MenuEntry {
  const arranged = arrangement.getSnapshot()
  const sessionIds = rows.map(({ id }) => id)
  // The first session speaks for all, so the rows must lie on one computer; `tagMenus` sees to
  // that.
  const deviceId = sessionPlaces.deviceOf(sessionIds[0] ?? '')
  return {
    kind: 'submenu',
    label: translate('arrangement.tags.menu'),
    icon: <Tag size={14} />,
    entries: [
      ...tagsOn(arranged, deviceId).map((tag): MenuEntry => {
        // With a tag on two of three sessions this is false, so choosing it attaches the tag to
        // all three ids; once all have it, choosing it detaches it from all. A session without an
        // entry in `tagIds` counts as untagged.
        const checked = sessionIds.every((id) => arranged.tagIds.get(id)?.includes(tag.id))
        return {
          label: tagLabel(tag),
          icon: <TagDot color={tag.color} isLarge />,
          checked,
          onSelect: () =>
            void arrangement
              .changeTags({ action: checked ? 'detach' : 'attach', sessionIds, tagIds: [tag.id] }, deviceId)
              .catch(showFailure),
        }
      }),
      { kind: 'separator' },
      {
        label: translate('arrangement.tags.edit'),
        icon: <Tags size={14} />,
        onSelect: () => showTagEditor(sessionIds),
      },
    ],
  }
}
