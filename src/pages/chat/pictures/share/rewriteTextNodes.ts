import { diffChars } from 'diff'

/** Gives texts that stand side by side another wording. Each piece stays in its node, and so in its formatting. */
export function rewriteTextNodes(nodes: readonly { data: string }[], text: string): void {
  let length = 0
  const ends = nodes.map(({ data }) => {
    length += data.length
    return length
  })
  const collected = nodes.map(() => '')
  const old = nodes.map(({ data }) => data).join('')
  const nodeAt = (offset: number) => {
    const found = ends.findIndex((end) => offset < end)
    return found < 0 ? nodes.length - 1 : found
  }
  let offset = 0
  for (const { added, removed, value } of diffChars(old, text)) {
    if (added) collected[nodeAt(offset)] += value
    else if (removed) offset += value.length
    else {
      for (const end = offset + value.length; offset < end; ) {
        const node = nodeAt(offset)
        const until = Math.min(end, ends[node] ?? end)
        collected[node] += old.slice(offset, until)
        offset = until
      }
    }
  }
  nodes.forEach((node, index) => {
    node.data = collected[index] ?? ''
  })
}
