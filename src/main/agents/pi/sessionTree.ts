/*
 * Turns the tree that pi reports, whose shape is not known beforehand, into typed nodes and the
 * path to the current leaf. Nodes are normalized first, together with their children. A map from
 * id to parent is then filled from the result, and the path is walked up through it from the leaf.
 */
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import type { SessionTree, SessionTreeNode } from '../../engine/types'
import { blocksOf, type PiEntry } from './protocol'

/** The branches of a conversation, from what pi tells of them. Entries without an id are left out, with what follows. */
export function normalizePiSessionTree(value: unknown): SessionTree {
  const { tree, leafId: leaf } = recordOf(value)
  const roots = nodesOf(tree)
  const parents = new Map<string, string | null>()
  const visit = ({ id, parentId, children }: SessionTreeNode) => {
    parents.set(id, parentId)
    children.forEach(visit)
  }
  roots.forEach(visit)
  const leafId = typeof leaf === 'string' ? leaf : null
  const activePathIds: string[] = []
  // With "a" above "b" above "d" and the leaf "d", each step puts the parent in front, which gives
  // a, b, d. The walk ends at a null parent, at an id that is not in the tree, or at one it has
  // already passed, so a circle can't keep it going. An unknown leaf gives an empty path, though
  // leafId still names it.
  for (let id = leafId; id !== null && parents.has(id) && !activePathIds.includes(id); id = parents.get(id) ?? null) {
    activePathIds.unshift(id)
  }
  return { roots, leafId, activePathIds }
}

const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})
const nodesOf = (value: unknown) => (Array.isArray(value) ? value : []).flatMap((node) => normalizeNode(node) ?? [])

function normalizeNode(value: unknown): SessionTreeNode | undefined {
  const { entry, children, label, labelTimestamp } = recordOf(value)
  const { id, parentId, type = '', timestamp, message, summary } = recordOf(entry) as PiEntry
  if (typeof id !== 'string' || !id) return undefined
  return {
    id,
    parentId: typeof parentId === 'string' ? parentId : null,
    kind: type,
    ...(typeof message?.role === 'string' && { role: message.role }),
    preview: message ? textFromContent(message.content) : typeof summary === 'string' ? summary : '',
    ...(typeof timestamp === 'string' && { timestamp }),
    ...(typeof label === 'string' && { label }),
    ...(typeof labelTimestamp === 'string' && { labelTimestamp }),
    children: nodesOf(children),
  }
}

function textFromContent(content: unknown): string {
  if (typeof content === 'string') return content
  // Text and a call of "read" become two paragraphs, the second "↳ read". Blocks of other kinds
  // add nothing, not even an empty paragraph.
  return blocksOf(content)
    .flatMap(({ type, text, thinking, name }) => {
      if (type === 'text') return text ?? []
      if (type === 'thinking') return thinking ?? []
      if (type === 'toolCall') return `↳ ${name}`
      return type === 'image' ? '[image]' : []
    })
    .join('\n\n')
}
