import type { SQLiteTable } from 'drizzle-orm/sqlite-core'
import { getTableConfig } from 'drizzle-orm/sqlite-core'

export interface DeclaredColumn {
  readonly name: string
  /** "text", "integer" or "real". */
  readonly type: string
  readonly notNull: boolean
  /** As an SQL literal; null without one. */
  readonly defaultLiteral: string | null
}

export interface DeclaredTable {
  readonly name: string
  readonly columns: readonly DeclaredColumn[]
  /** Column names in key order; one name for a primary column. */
  readonly primaryKey: readonly string[]
}

/** A table of the schema in plain data, as SQL wants it. */
export function describeTable(table: SQLiteTable): DeclaredTable {
  const { name, columns, primaryKeys } = getTableConfig(table)
  const composite = primaryKeys[0]?.columns.map((column) => column.name)
  return {
    name,
    columns: columns.map((column) => ({
      name: column.name,
      type: column.getSQLType(),
      notNull: column.notNull,
      defaultLiteral: column.hasDefault ? toLiteral(column.mapToDriverValue(column.default)) : null,
    })),
    primaryKey: composite ?? columns.filter((column) => column.primary).map((column) => column.name),
  }
}

function toLiteral(value: unknown): string | null {
  if (typeof value === 'string') return `'${value.replaceAll("'", "''")}'`
  return typeof value === 'number' ? String(value) : null
}
