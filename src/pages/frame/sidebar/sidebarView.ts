import { isRecord } from '@marnu/maker-shared/records'
import { ownerPreference } from '../../stores/ownerPreference'

export const SORT_MODES = ['activity', 'created', 'priority'] as const
export type SortMode = (typeof SORT_MODES)[number]

export const ROW_FIELDS = ['time', 'agent', 'folder', 'tokens', 'cost', 'summary'] as const
export type RowField = (typeof ROW_FIELDS)[number]

export interface SidebarView {
  readonly sortBy: SortMode
  /** One list for all, without projects. */
  readonly isFlat: boolean
  /** What a row tells beside the title. */
  readonly rowFields: readonly RowField[]
  /** Only sessions with one of these tags show. */
  readonly tagFilter: readonly string[]
}

/** How the user wants to see the list. The same in all windows. */
export const sidebarView = ownerPreference('sidebar.view', (stored): SidebarView => {
  const { sortBy, isFlat, rowFields, tagFilter }: Record<string, unknown> = isRecord(stored) ? stored : {}
  return {
    sortBy: SORT_MODES.find((mode) => mode === sortBy) ?? 'activity',
    isFlat: isFlat === true,
    rowFields: Array.isArray(rowFields) ? ROW_FIELDS.filter((field) => rowFields.includes(field)) : ['time'],
    tagFilter: Array.isArray(tagFilter) ? tagFilter.filter((id) => typeof id === 'string') : [],
  }
})

export function changeSidebarView(change: Partial<SidebarView>): void {
  const preference = sidebarView()
  preference.set({ ...preference.getSnapshot(), ...change })
}

/** With the one when it was missing, and without it when it was there. */
export function toggled<T>(list: readonly T[], one: T): readonly T[] {
  return list.includes(one) ? list.filter((other) => other !== one) : [...list, one]
}
