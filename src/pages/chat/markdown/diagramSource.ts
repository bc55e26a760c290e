const MAX_SOURCE = 50_000
const MAX_LINE = 2_000

/** Mends the faults that models often make in diagrams. */
export function repairDiagramSource(source: string): string {
  const lines = source.split('\n')
  if (source.length > MAX_SOURCE || lines.some((line) => line.length > MAX_LINE)) return source
  const isFlowchart = /^\s*(flowchart|graph)\b/m.test(source)
  return lines
    .map((line) => {
      if (/^\s*\/\//.test(line)) return line.replace('//', '%%')
      return isFlowchart && line.trim() && !line.trim().startsWith('%%') ? repairFlowchartLine(line) : line
    })
    .join('\n')
}

function repairFlowchartLine(line: string): string {
  return (
    line
      .replace(/^(\s*subgraph\s+[\w-]+)(\[)/, '$1 $2')
      // Brackets and quotes in a label end it, unless the whole label stands in quotes.
      .replace(/\[([^[\]"|]*[(){}][^[\]"|]*)\](?!\])/g, (whole, label: string) =>
        /^[(/\\].*[)/\\]$/.test(label) ? whole : `["${label}"]`,
      )
      .replace(/\|([^|"]*[(){}[\]][^|"]*)\|/g, '|"$1"|')
      .replace(/[“”]/g, '"')
      .replace(/；\s*$/, '')
      .replace(/\s(?:—|–|-)+(?:>|→)\s|\s→\s/g, ' --> ')
  )
}
