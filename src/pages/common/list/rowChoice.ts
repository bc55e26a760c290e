interface Row {
  readonly key: string
}

/** Several rows that the user has marked, to do something with all of them. */
export interface RowChoice<Item extends Row> {
  readonly keys: ReadonlySet<string>
  readonly isChoosable: (item: Item) => boolean
  readonly onChange: (keys: ReadonlySet<string>) => void
}

/** All rows between two, in either direction. */
export function chooseRange<Item extends Row>(
  { isChoosable, onChange }: RowChoice<Item>,
  items: readonly Item[],
  from: number,
  to: number,
): void {
  const range = items.slice(Math.min(from, to), Math.max(from, to) + 1)
  onChange(new Set(range.filter(isChoosable).map(({ key }) => key)))
}

/** Adds a row to the marked ones, or takes it out again. */
export function toggleRow<Item extends Row>({ keys, isChoosable, onChange }: RowChoice<Item>, item: Item): void {
  if (!isChoosable(item)) return
  const next = new Set(keys)
  if (!next.delete(item.key)) next.add(item.key)
  onChange(next)
}
