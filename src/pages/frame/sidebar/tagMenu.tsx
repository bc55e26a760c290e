import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Tag, Tags } from 'lucide-react'
import { showFailure } from '../../common/tellFailure'
import { translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { arrangement } from './arrangement'
import { TagDot, tagLabel } from './TagDots'
import { showTagEditor } from './tagEditorState'

/** Which tags these sessions have. One that not all of them have is given to the others, too. */
export function tagMenu(rows: readonly SessionRow[]): MenuEntry {
  const { tags, tagIds } = arrangement.getSnapshot()
  const sessionIds = rows.map(({ id }) => id)
  return {
    kind: 'submenu',
    label: translate('arrangement.tags.menu'),
    icon: <Tag size={14} />,
    entries: [
      ...tags.map((tag): MenuEntry => {
        const checked = sessionIds.every((id) => tagIds.get(id)?.includes(tag.id))
        return {
          label: tagLabel(tag),
          icon: <TagDot color={tag.color} isLarge />,
          checked,
          onSelect: () =>
            void arrangement
              .changeTags({ action: checked ? 'detach' : 'attach', sessionIds, tagIds: [tag.id] })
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
