import { parseJson } from '@marnu/maker-shared/records'
import { SIDEBAR_TAB_KINDS, type SidebarTabs } from '@marnu/maker-shared/sidebarTabs'
import * as z from 'zod'

const storedTab = z.object({ id: z.string(), kind: z.enum(SIDEBAR_TAB_KINDS), state: z.unknown() })
const storedTabs = z.object({ tabs: z.array(z.unknown()), activeTabId: z.string().nullable() })

/** Undefined when nothing is stored, or nothing that can be read. A tab whose kind is unknown here is left out. */
export function parseStoredTabs(text: string | undefined): SidebarTabs | undefined {
  const { data } = storedTabs.safeParse(text === undefined ? undefined : parseJson(text))
  if (!data) return undefined
  const tabs = data.tabs.flatMap((tab) => {
    const { data: known } = storedTab.safeParse(tab)
    return known ? [{ id: known.id, kind: known.kind, state: known.state ?? {} }] : []
  })
  return { tabs, activeTabId: tabs.some(({ id }) => id === data.activeTabId) ? data.activeTabId : null }
}
