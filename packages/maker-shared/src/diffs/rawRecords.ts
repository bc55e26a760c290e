import type { ChangeKind } from './fileDiff'

/** What git says of one changed file before its patch. */
export interface RawDiffMeta {
  readonly oldMode: string | null
  readonly newMode: string | null
  readonly oldOid: string | null
  readonly newOid: string | null
  readonly status: ChangeKind
  readonly path: string | null
  readonly oldPath: string | null
  readonly rawHeader: string
}

/** The records of `git diff --raw -z`, and what follows them: the patch, or the counts of lines. */
export function splitRawPart(text: string): { readonly metas: readonly RawDiffMeta[]; readonly rest: string } {
  const metas: RawDiffMeta[] = []
  let at = 0
  const next = () => {
    const end = text.indexOf('\0', at)
    const item = text.slice(at, end < 0 ? undefined : end)
    at = end < 0 ? text.length : end + 1
    return item
  }
  while (text[at] === ':') {
    const record = next()
    const [oldMode, newMode, oldOid, newOid, letter] = record.slice(1).split(' ')
    if (letter === undefined) continue
    const first = next()
    const second = /^[RC]/.test(letter) ? next() : ''
    metas.push({
      oldMode: oldMode || null,
      newMode: newMode || null,
      oldOid: oldOid || null,
      newOid: newOid || null,
      status: changeKindOf(letter),
      path: second || first || null,
      oldPath: second ? first || null : null,
      rawHeader: `${[record, first, ...(second ? [second] : [])].join('\0')}\0\0`,
    })
  }
  return { metas, rest: text.slice(text[at] === '\0' ? at + 1 : at) }
}

/** From git's letter, which can have a degree of likeness behind it. */
export function changeKindOf(letter: string): ChangeKind {
  return KINDS[letter[0] ?? ''] ?? 'modified'
}

const KINDS: Readonly<Record<string, ChangeKind>> = {
  A: 'added',
  D: 'deleted',
  R: 'renamed',
  C: 'copied',
  '?': 'untracked',
}
