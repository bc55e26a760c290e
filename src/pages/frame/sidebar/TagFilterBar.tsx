/*
 * Draws a removable button for each known tag and computer by which the session list is narrowed,
 * and nothing when there is none. The sidebar view holds only ids, so names and colours are looked
 * up in the arrangement and the linked computers. A click toggles the id in the view, and the bar
 * follows from there.
 */
import { Monitor, X } from 'lucide-react'
import { linkedDevices } from '../../host'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { allTags, arrangement } from './arrangement'
import { toggleShownComputer } from './shownComputers'
import { changeSidebarView, sidebarView, THIS_COMPUTER, toggled } from './sidebarView'
import { TagDot, tagLabel } from './TagDots'
import styles from './TagFilterBar.module.css'

/** Says that the list shows only sessions with these tags, or on these computers. A click takes one out. */
export function TagFilterBar() {
  const t = useText()
  const { tagFilter, computers } = useStore(sidebarView())
  const linked = useStore(linkedDevices, (state) => state.computers)
  // An id in the filter that belongs to no known tag gets no button. The buttons stand in the
  // order of the tags, not in that of choosing.
  const chosen = allTags(useStore(arrangement)).filter(({ id }) => tagFilter.includes(id))
  // This computer is a choice only beside others: once none is linked, a computer still chosen in
  // the view shows no button.
  const places = linked.length ? [{ deviceId: THIS_COMPUTER, name: t('devices.thisComputer') }, ...linked] : []
  const chosenPlaces = places.filter(({ deviceId }) => computers.includes(deviceId))
  if (!chosen.length && !chosenPlaces.length) return null
  return (
    <div className={styles.bar}>
      {chosenPlaces.map(({ deviceId, name }) => (
        <button
          key={deviceId}
          type="button"
          className={styles.tag}
          aria-label={t('devices.list.stopFilter', { name })}
          onClick={() => toggleShownComputer(deviceId)}
        >
          <Monitor size={12} />
          <span>{name}</span>
          <X size={12} />
        </button>
      ))}
      {chosen.map((tag) => (
        <button
          key={tag.id}
          type="button"
          className={styles.tag}
          aria-label={t('arrangement.tags.stopFilter', { name: tagLabel(tag) })}
          onClick={() => changeSidebarView({ tagFilter: toggled(tagFilter, tag.id) })}
        >
          <TagDot color={tag.color} />
          <span>{tagLabel(tag)}</span>
          <X size={12} />
        </button>
      ))}
    </div>
  )
}
