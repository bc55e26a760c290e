import type { ComponentType } from 'react'
import * as markdown from '../../../chat/markdown'

/** A text and the kind of token that it is; empty for plain text. */
export type HighlightedLine = readonly (readonly [text: string, token: string])[]

interface Coloring {
  readonly highlight?: (code: string, name: string) => Promise<readonly HighlightedLine[] | null>
  readonly Line?: ComponentType<{ readonly line: HighlightedLine }>
}

/** The conversation colours code already. Without it lines stay plain. */
export const { highlight, Line }: Coloring = markdown as object
