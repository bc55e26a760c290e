/*
 * Builds the entries of the view menu at each render from the sidebar view, the arrangement and
 * the linked computers. Sorting, row fields and tags are written to the sidebar view, while the
 * order of projects and the hidden ones go through the arrangement to the host. The submenu of
 * projects touches both, since an order of projects shows only in a list that is neither flat nor
 * by computer. Computers and hidden projects get a submenu only if there are some; that of the
 * tags stays, but disabled.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { folderOfProject, projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import { SlidersHorizontal } from 'lucide-react'
import { useComputers } from '../../common/computers'
import { showFailure } from '../../common/tellFailure'
import { linkedDevices } from '../../host'
import { sessionList } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { chooseProjectOrder } from './arrangeGroups'
import { allTags, arrangement } from './arrangement'
import { groupSessions } from './groupSessions'
import styles from './SearchField.module.css'
import { toggleShownComputer } from './shownComputers'
import { changeSidebarView, ROW_FIELDS, SORT_MODES, sidebarView, THIS_COMPUTER, toggled } from './sidebarView'
import { TagDot, tagLabel } from './TagDots'
import { showTagEditor } from './tagEditorState'

/**
 * The literal types are needed: they form the keys of the texts, and chooseProjectOrder takes no
 * other strings.
 */
const PROJECT_ORDERS = ['activity', 'custom'] as const

/** How the list is sorted, what its rows tell, and which sessions show. */
export function ViewMenu() {
  const t = useText()
  const { sortBy, isFlat, isByComputer, computers: shownComputers, rowFields, tagFilter } = useStore(sidebarView())
  const computers = useStore(linkedDevices, (state) => state.computers)
  const computerOf = useComputers()
  // Flat wins over by computer, and by computer counts only while another one is linked. With
  // isFlat false, isByComputer true and no linked computers this is true, so the menu checks an
  // order of projects and not an entry that it doesn't offer.
  const isGrouped = !isFlat && !(isByComputer && computers.length)
  const places = [{ deviceId: THIS_COMPUTER, name: t('devices.thisComputer') }, ...computers]
  // Only for the summary beside the submenu: with no place chosen the joined names are empty, and
  // the text for all computers stands there instead.
  const chosen = places.filter(({ deviceId }) => shownComputers.includes(deviceId))
  const arranged = useStore(arrangement)
  const tags = allTags(arranged)
  const { hiddenProjectKeys, projectOrder, aliases } = arranged
  const entries: readonly MenuEntry[] = [
    {
      kind: 'submenu',
      label: t('arrangement.view.sort'),
      value: t(`arrangement.view.sortModes.${sortBy}`),
      entries: SORT_MODES.map((mode) => ({
        label: t(`arrangement.view.sortModes.${mode}`),
        checked: mode === sortBy,
        onSelect: () => changeSidebarView({ sortBy: mode }),
      })),
    },
    {
      kind: 'submenu',
      label: t('arrangement.view.projects'),
      value: t(
        isGrouped
          ? `arrangement.view.projectOrders.${projectOrder}`
          : isFlat
            ? 'arrangement.view.flat'
            : 'devices.list.byComputer',
      ),
      entries: [
        ...PROJECT_ORDERS.map((order) => ({
          label: t(`arrangement.view.projectOrders.${order}`),
          checked: isGrouped && order === projectOrder,
          // An order of projects is also the way back from the flat list and the one by computer,
          // so both flags are cleared first.
          onSelect() {
            changeSidebarView({ isFlat: false, isByComputer: false })
            // Without computerOf this passes on a falsy value instead of an object, and
            // groupSessions falls back to its own defaults.
            const options = computerOf && { computerOf }
            // The groups are made without isFlat and isByComputer, so they are projects even if
            // the list showed something else. Their order serves as the first custom one: with api
            // before web and nothing stored, choosing custom stores api, web. An order that is
            // already stored stays as it is.
            chooseProjectOrder(order, groupSessions(sessionList.getSnapshot().rows, arranged, options))
          },
        })),
        {
          label: t('arrangement.view.flat'),
          checked: isFlat,
          // Each entry writes both flags. If isFlat stayed true, it would hide a choice of the
          // list by computer.
          onSelect: () => changeSidebarView({ isFlat: true, isByComputer: false }),
        },
        ...(computers.length
          ? [
              {
                label: t('devices.list.byComputer'),
                checked: !isFlat && !isGrouped,
                onSelect: () => changeSidebarView({ isFlat: false, isByComputer: true }),
              },
            ]
          : []),
      ],
    },
    ...(computers.length
      ? [
          {
            kind: 'submenu' as const,
            label: t('devices.list.computers'),
            value: chosen.map(({ name }) => name).join(', ') || t('devices.list.all'),
            entries: places.map(({ deviceId, name }) => ({
              label: name,
              checked: shownComputers.includes(deviceId),
              // Computers are toggled one by one, so several can be checked at once.
              onSelect: () => toggleShownComputer(deviceId),
            })),
          },
        ]
      : []),
    {
      kind: 'submenu',
      label: t('arrangement.view.show'),
      value: `${rowFields.length}`,
      entries: ROW_FIELDS.map((field) => ({
        label: t(`arrangement.view.fields.${field}`),
        checked: rowFields.includes(field),
        onSelect: () => changeSidebarView({ rowFields: toggled(rowFields, field) }),
      })),
    },
    { kind: 'separator' },
    {
      kind: 'submenu',
      label: t('arrangement.view.tags'),
      disabled: !tags.length,
      entries: tags.map((tag) => ({
        label: tagLabel(tag),
        icon: <TagDot color={tag.color} isLarge />,
        checked: tagFilter.includes(tag.id),
        // allTags lists an id once even if several computers know it, so one entry stands for the
        // tag everywhere.
        onSelect: () => changeSidebarView({ tagFilter: toggled(tagFilter, tag.id) }),
      })),
    },
    { label: t('arrangement.tags.edit'), onSelect: () => showTagEditor() },
    ...(hiddenProjectKeys.length
      ? [
          {
            kind: 'submenu' as const,
            label: t('arrangement.view.hidden'),
            entries: hiddenProjectKeys.map((key) => ({
              label: aliases.get(projectKeyComparisonKey(key)) ?? baseName(folderOfProject(key)),
              // False shows the project again. The settings that the host answers with go into the
              // arrangement, from which this submenu is built, so nothing has to be updated here.
              onSelect: () => void arrangement.hideProject(key, false).catch(showFailure),
            })),
          },
        ]
      : []),
  ]
  return (
    <Menu entries={entries} align="end">
      <IconButton
        label={t('arrangement.view.label')}
        className={styles.narrow}
        icon={<SlidersHorizontal size={14} />}
      />
    </Menu>
  )
}
