import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '@marnu/maker-shared/records'
import type { CDPSession } from 'playwright-core'
import { bounded, isNumber } from './numbers'
import { FIELD_ROLES, HIDDEN, RefTracker, type SnapshotRefs } from './snapshotText'
import type { Tab } from './tab'
import { MARK } from './targets'

const NODES = 500
const MAX_NODES = 2000

export interface AxSnapshotNode {
  readonly ref: string
  readonly role: string
  readonly name: string
  readonly value?: string
  readonly description?: string
  readonly backendDOMNodeId?: number
  readonly depth: number
}

interface AxNode {
  readonly nodeId: string
  readonly childIds?: readonly string[]
  readonly backendDOMNodeId?: number
  readonly [part: string]: unknown
}

/** The browser's own view of the page, with all that assistive technology hears. */
export async function readAccessibilityTree(
  tab: Tab,
  request: Readonly<Record<string, unknown>>,
): Promise<{ readonly nodes: readonly AxSnapshotNode[]; readonly refs: SnapshotRefs }> {
  const limit = bounded(request.limit, 1, MAX_NODES, NODES)
  const time = isNumber(request.timeoutMs) && request.timeoutMs > 0 ? bounded(request.timeoutMs, 500, 60_000, 500) : 0
  const devtools = await tab.devtools
  const read = async () => {
    await devtools.send('Accessibility.enable').catch(() => {}) // the tree can be read without it
    const { nodes } = await devtools.send('Accessibility.getFullAXTree')
    return nodes as unknown as readonly AxNode[]
  }
  const late = async () => {
    await wait(time, undefined, { ref: false })
    throw new Error(`Aria snapshot via Playwright timed out after ${time}ms.`)
  }
  const nodes = flattenAxTree(await (time ? Promise.race([read(), late()]) : read()), limit)
  return { nodes, refs: buildAxRefs(nodes, await markAxRefsInDom(tab, devtools, nodes)) }
}

export function flattenAxTree(nodes: readonly AxNode[], limit: number): readonly AxSnapshotNode[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const children = new Set(nodes.flatMap(({ childIds = [] }) => childIds))
  const root = nodes.find(({ nodeId }) => !children.has(nodeId)) ?? nodes[0]
  const flat: AxSnapshotNode[] = []
  const stack = root ? [{ node: root, depth: 0 }] : []
  const seen = new Set<AxNode>()
  for (let next = stack.pop(); next && flat.length < limit; next = stack.pop()) {
    const { node, depth } = next
    if (seen.has(node)) continue
    seen.add(node)
    const [value, description] = [textIn(node.value), textIn(node.description)]
    flat.push({
      ref: `ax${flat.length + 1}`,
      role: textIn(node.role) || 'unknown',
      name: textIn(node.name),
      ...(value && { value }),
      ...(description && { description }),
      ...(isNumber(node.backendDOMNodeId) && { backendDOMNodeId: node.backendDOMNodeId }),
      depth,
    })
    for (const id of (node.childIds ?? []).toReversed()) {
      const child = byId.get(id)
      if (child) stack.push({ node: child, depth: depth + 1 })
    }
  }
  return flat
}

const textIn = (part: unknown): string =>
  isRecord(part) && part.value !== undefined && part.value !== null ? String(part.value) : ''

/** Writes the names on the things themselves. Answers which have theirs. */
async function markAxRefsInDom(
  { page }: Tab,
  devtools: CDPSession,
  nodes: readonly AxSnapshotNode[],
): Promise<ReadonlySet<string>> {
  const clear = `for (const element of document.querySelectorAll('[${MARK}]')) element.removeAttribute('${MARK}')`
  await page.evaluate(clear).catch(() => {}) // old names lead nowhere any more
  const named = nodes.filter(({ backendDOMNodeId = 0 }) => backendDOMNodeId > 0)
  const marked = new Set<string>()
  if (!named.length) return marked
  try {
    await devtools.send('DOM.enable').catch(() => {}) // it is on
    await devtools.send('DOM.getDocument', { depth: 0 })
    const backendNodeIds = [...new Set(named.map(({ backendDOMNodeId = 0 }) => backendDOMNodeId))]
    const { nodeIds } = await devtools.send('DOM.pushNodesByBackendIdsToFrontend', { backendNodeIds })
    const idOf = new Map(backendNodeIds.map((backendId, at) => [backendId, nodeIds[at] ?? 0]))
    await Promise.all(
      named.map(async ({ ref, backendDOMNodeId = 0 }) => {
        const nodeId = idOf.get(backendDOMNodeId) ?? 0
        if (nodeId <= 0) return
        await devtools.send('DOM.setAttributeValue', { nodeId, name: MARK, value: ref }).then(
          () => marked.add(ref),
          () => {}, // a text has no attributes
        )
      }),
    )
  } catch {
    // The things are found by role and name.
  }
  return marked
}

/** Takes out what stands in fields. Their text comes once more below them, as a thing of its own. */
export function hideFieldNodes(
  nodes: readonly AxSnapshotNode[],
  isHidden: (value: string) => boolean,
): readonly AxSnapshotNode[] {
  let field = Number.POSITIVE_INFINITY
  return nodes.map((node) => {
    const { depth, role, name, value } = node
    if (depth <= field) field = FIELD_ROLES.has(role.toLowerCase()) ? depth : Number.POSITIVE_INFINITY
    const isText = depth > field && name && isHidden(name)
    return { ...node, ...(isText && { name: HIDDEN }), ...(value && isHidden(value) && { value: HIDDEN }) }
  })
}

export function buildAxRefs(nodes: readonly AxSnapshotNode[], marked: ReadonlySet<string>): SnapshotRefs {
  const tracker = new RefTracker()
  for (const { ref, role, name } of nodes) {
    tracker.add(ref, role.trim().toLowerCase() || 'unknown', name.trim(), marked.has(ref))
  }
  return tracker.refs()
}
