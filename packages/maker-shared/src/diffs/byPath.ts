const collator = new Intl.Collator(undefined, { numeric: true })

/** The order in which people look for files: "file2" comes before "file10". */
export function byPath(one: { readonly path: string }, other: { readonly path: string }): number {
  return collator.compare(one.path, other.path)
}
