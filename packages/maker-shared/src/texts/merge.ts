export interface TextTree {
  readonly [key: string]: string | TextTree
}

type Merged<T extends readonly unknown[]> = T extends readonly [infer First, ...infer Rest]
  ? First & Merged<Rest>
  : T extends readonly []
    ? unknown
    : TextTree

/** One catalog from the texts of several areas. Areas may share a branch but never a text. */
export function mergeTexts<const T extends readonly TextTree[]>(...areas: T): Merged<T> {
  const merged: Record<string, string | TextTree> = {}
  for (const area of areas) {
    for (const [key, node] of Object.entries(area)) {
      const present = merged[key]
      if (present === undefined) merged[key] = node
      else if (typeof present === 'string' || typeof node === 'string') throw new Error(`two texts for the key ${key}`)
      else merged[key] = mergeTexts(present, node)
    }
  }
  return merged as Merged<T>
}
