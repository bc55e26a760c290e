const MAX_SOURCE = 50_000
const MAX_LINE = 2_000

/** What may stand before the kind of a diagram: its settings, blank lines and comments. */
const FLOWCHART = /^(?:\s*---\n[\s\S]*?\n---)?(?:\s|(?:%%|\/\/).*\n)*(?:flowchart|graph)\b/
/** They describe no nodes and links. */
const OTHER_STATEMENT = /^\s*(?:%%|classDef|class|style|linkStyle|click|acc(?:Title|Descr))\b/

/** Mends the faults that models often make in diagrams. What is sound stays as it is. */
export function repairDiagramSource(source: string): string {
  const lines = source.split('\n')
  if (source.length > MAX_SOURCE || lines.some((line) => line.length > MAX_LINE)) return source
  const isFlowchart = FLOWCHART.test(source)
  return lines
    .map((line) => {
      if (/^\s*\/\//.test(line)) return line.replace('//', '%%')
      return isFlowchart && !OTHER_STATEMENT.test(line) ? repairFlowchartLine(line) : line
    })
    .join('\n')
}

/** Labels and links have faults of their own, so each is looked at alone. */
function repairFlowchartLine(line: string): string {
  let result = ''
  let linksFrom = 0
  for (let at = 0; at < line.length; at++) {
    const label = labelAt(line, at)
    if (!label) continue
    result += repairLinks(line.slice(linksFrom, at)) + label.repaired
    linksFrom = label.end
    at = label.end - 1
  }
  return result + repairLinks(line.slice(linksFrom)).replace(/；\s*$/, '')
}

const repairLinks = (text: string) => text.replace(/(?<=^|\s)(?:->|[—–][—–-]*>|[—–-]*→)(?=\s|$)/g, '-->')

function labelAt(line: string, at: number): { readonly repaired: string; readonly end: number } | undefined {
  const char = line[at] ?? ''
  if (char === '"' || char === '|') {
    const end = line.indexOf(char, at + 1) + 1
    if (!end) return undefined
    const whole = line.slice(at, end)
    return { repaired: char === '"' ? whole : `|${repairLabel(whole.slice(1, -1))}|`, end }
  }
  const isOfNode = /\S/.test(line[at - 1] ?? ' ') || /^\s*subgraph\b/.test(line)
  const end = isOfNode && CLOSING[char] ? endOfBrackets(line, at) : undefined
  if (!end) return undefined
  const whole = line.slice(at, end)
  return { repaired: line[at - 1] === '@' ? whole : repairNode(whole), end }
}

const CLOSING: Readonly<Record<string, string>> = { '[': ']', '(': ')', '{': '}' }

function endOfBrackets(line: string, start: number): number | undefined {
  const open = line[start] ?? ''
  let depth = 0
  let isQuoted = false
  for (let at = start; at < line.length; at++) {
    if (line[at] === '"') isQuoted = !isQuoted
    else if (isQuoted) continue
    else if (line[at] === open) depth++
    else if (line[at] === CLOSING[open] && --depth === 0) return at + 1
  }
  return undefined
}

/** Longer ones stand before their beginnings. */
const SHAPES = [
  ['(((', ')))'],
  ['((', '))'],
  ['([', '])'],
  ['[[', ']]'],
  ['[(', ')]'],
  ['[/', '/]'],
  ['[/', '\\]'],
  ['[\\', '\\]'],
  ['[\\', '/]'],
  ['{{', '}}'],
] as const

function repairNode(whole: string): string {
  const shape = SHAPES.find(([open, close]) => {
    const inner = open.length - 1
    // "[(a) or (b)]" is no shape of its own.
    const isOne = !CLOSING[open[inner] ?? ''] || endOfBrackets(whole, inner) === whole.length - inner
    return isOne && whole.startsWith(open) && whole.endsWith(close)
  })
  const size = shape?.[0].length ?? 1
  return whole.slice(0, size) + repairLabel(whole.slice(size, -size)) + whole.slice(-size)
}

/** Brackets and quotes in a label end it, unless the whole label stands in quotes. */
function repairLabel(label: string): string {
  const quoted = /^\s*["“”](.*)["“”]\s*$/.exec(label)?.[1]
  const text = quoted ?? label
  const isSound = quoted === undefined ? !/[()[\]{}|"]|^\s*[/\\]/.test(label) : /^\s*"[^"]*"\s*$/.test(label)
  return isSound ? label : `"${text.replaceAll('"', '#quot;')}"`
}
