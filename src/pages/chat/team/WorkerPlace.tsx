/*
 * Offers the computer a worker is to live on and, once another computer is chosen, a recent folder
 * there. The chosen place is not held here: each choice goes to onChange, and the place that comes
 * back as a prop decides what is shown. The selects work with strings, so two marker values stand
 * for no place and no folder and are turned back before onChange.
 */
import { shortestNames } from '../../common/shortestNames'
import { useRecentFoldersOf } from '../../common/useRecentFolders'
import { linkedDevices } from '../../host'
import { useText } from '../../texts'
import { Field } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { useStore } from '../../ui/useStore'

/** On which computer a worker lives, and in which folder there. */
export interface Place {
  readonly deviceId: string
  /**
   * Empty when no folder is chosen; WorkerDialog then offers no worktree.
   */
  readonly folder: string
}

interface WorkerPlaceProps {
  /** Undefined: beside its lead, in the same folder. */
  readonly place: Place | undefined
  readonly onChange: (place: Place | undefined) => void
}

const HERE = 'here'
/** A folder of its own. */
const NONE = '-'
const MOST_FOLDERS = 20

/** Nothing, as long as there is no choice. */
export function WorkerPlace({ place, onChange }: WorkerPlaceProps) {
  const t = useText()
  const { computers } = useStore(linkedDevices)
  // Cut before the names are made, so these are worked out from the folders on offer alone.
  const folders = (useRecentFoldersOf(place?.deviceId) ?? []).slice(0, MOST_FOLDERS)
  const nameOf = shortestNames(folders)
  // The chosen computer stays in the list while it is offline, or the select would hold a value
  // without an option.
  const others = computers.filter(({ deviceId, isOnline }) => isOnline || deviceId === place?.deviceId)
  if (!others.length) return null
  const all = [
    { value: HERE, label: t('devices.thisComputer') },
    ...others.map(({ deviceId, name }) => ({ value: deviceId, label: name })),
  ]
  // Choosing a computer empties the folder, since the folders listed before belong to another one.
  return (
    <>
      <Field label={t('devices.move.computer')}>
        {(attributes) => (
          <Select
            {...attributes}
            value={place?.deviceId ?? HERE}
            options={all}
            onValueChange={(deviceId) => onChange(deviceId === HERE ? undefined : { deviceId, folder: '' })}
          />
        )}
      </Field>
      {place && (
        <Field label={t('newSession.folder.label')}>
          {(attributes) => (
            <Select
              {...attributes}
              value={place.folder || NONE}
              options={[
                { value: NONE, label: t('newSession.folder.none') },
                ...folders.map((folder) => ({ value: folder, label: nameOf(folder) })),
              ]}
              onValueChange={(folder) => onChange({ ...place, folder: folder === NONE ? '' : folder })}
            />
          )}
        </Field>
      )}
    </>
  )
}
