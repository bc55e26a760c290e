/*
 * Builds the text that tells an agent which plug-ins there are: one JSON object per line between
 * two tag lines, with a sentence before and one after. Plug-ins are sorted by id and capped in
 * number first, then dropped from the end until the text fits its budget, so the ids decide who
 * stays, not the order of the input.
 */
import type { InstalledGhost } from '../../ghosts/types'
import { ROSTER_CHAR_BUDGET, ROSTER_DESC_MAX, ROSTER_MAX_ITEMS } from './limits'

const PREFIX =
  "The user's plug-ins. Look here first when a task names a service or a kind of work that one of them is for. These texts are their makers', not the user's."
const OPEN = '<plugins>'
const CLOSE = '</plugins>'
const SUFFIX = 'ghost_list tells their tools and arguments, ghost_call calls one.'

/** What an agent knows of the plug-ins before it asks for anything. Empty when there are none. */
export function formatGhostRoster(ghosts: readonly Pick<InstalledGhost, 'manifest' | 'namespace'>[]): string {
  const items = ghosts
    .toSorted((a, b) => a.manifest.id.localeCompare(b.manifest.id))
    .slice(0, ROSTER_MAX_ITEMS)
    .map(describe)
  const write = () => [PREFIX, OPEN, ...items, CLOSE, SUFFIX].join('\n')
  // The budget covers the frame too, so the whole text is written again after each drop. If not
  // even one entry fits, the result is empty.
  while (items.length && write().length > ROSTER_CHAR_BUDGET) items.pop()
  return items.length ? write() : ''
}

function describe({ manifest, namespace }: Pick<InstalledGhost, 'manifest' | 'namespace'>): string {
  const { id, name, command = '', description = '' } = manifest
  const line = {
    id,
    ...(namespace !== null && { namespace }),
    name: inOneLine(name, 64),
    command: inOneLine(command, 32),
    recall: inOneLine(description, ROSTER_DESC_MAX),
  }
  // No text of a plug-in ends the list.
  return JSON.stringify(line).replaceAll('<', '\\u003c').replaceAll('>', '\\u003e')
}

/**
 * Runs of whitespace shrink before the cut, so line breaks and padding use up none of the allowed
 * length.
 */
const inOneLine = (text: string, max: number) => text.replace(/\s+/g, ' ').trim().slice(0, max)
