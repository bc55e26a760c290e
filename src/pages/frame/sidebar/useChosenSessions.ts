import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useMemo, useState } from 'react'

const none: ReadonlySet<string> = new Set()

/** The sessions that the user has marked. Those that leave the list are marked no more. */
export function useChosenSessions(rows: readonly SessionRow[]) {
  const [keys, onChange] = useState(none)
  const chosen = useMemo(() => (keys.size ? rows.filter(({ id }) => keys.has(id)) : []), [rows, keys])
  return { keys, onChange, chosen, clear: () => onChange(none) }
}
