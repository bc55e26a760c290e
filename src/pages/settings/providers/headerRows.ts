/** A header as it stands in a form. */
export interface HeaderRow {
  readonly name: string
  readonly value: string
}

/** The last row is empty and waits for the next header. */
export const withEmptyRow = (rows: readonly HeaderRow[]): readonly HeaderRow[] => [
  ...rows.filter(({ name, value }) => name || value),
  { name: '', value: '' },
]

export const areHeadersSound = (rows: readonly HeaderRow[]): boolean =>
  rows.every(({ name, value }) => (name ? /^[\w!#$%&'*+.^`|~-]+$/.test(name.trim()) : !value))

export const headersOf = (rows: readonly HeaderRow[]): Readonly<Record<string, string>> =>
  Object.fromEntries(rows.filter(({ name }) => name.trim()).map(({ name, value }) => [name.trim(), value.trim()]))
