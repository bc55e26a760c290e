/*
 * Orders the rows of the resource table and works out which sort follows a click on a column
 * header.
 */
import type { ProcessUsage } from '@marnu/maker-shared/channels'

export type UsageColumn = 'name' | 'cpu' | 'memory' | 'pid'

export interface UsageSort {
  readonly column: UsageColumn
  readonly direction: 'asc' | 'desc'
}

export interface NamedUsage extends ProcessUsage {
  readonly name: string
}

/** A name begins with A, a figure with the highest. The same column again turns the order round. */
export function nextSort(sort: UsageSort, column: UsageColumn): UsageSort {
  if (sort.column === column) return { column, direction: sort.direction === 'asc' ? 'desc' : 'asc' }
  return { column, direction: column === 'name' ? 'asc' : 'desc' }
}

export function sortUsage(rows: readonly NamedUsage[], { column, direction }: UsageSort): readonly NamedUsage[] {
  const sign = direction === 'asc' ? 1 : -1
  // Equal rows go by ascending pid in both directions, so they don't swap places between samples.
  // The sorted result is a new array and the input stays as it is.
  return rows.toSorted((a, b) => sign * compare(a, b, column) || a.pid - b.pid)
}

function compare(a: NamedUsage, b: NamedUsage, column: UsageColumn): number {
  switch (column) {
    case 'name':
      return a.name.localeCompare(b.name)
    case 'cpu':
      // An unknown share counts as 0, so it sorts among the idle processes.
      return (a.cpuPercent ?? 0) - (b.cpuPercent ?? 0)
    case 'memory':
      return a.memoryBytes - b.memoryBytes
    case 'pid':
      return a.pid - b.pid
  }
}
