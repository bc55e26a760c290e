/*
 * Runs single flowchart lines through repairDiagramSource: sound ones must come back unchanged,
 * faulty ones as the exact text expected, and mermaid must parse both.
 */
import { expect, it } from 'vitest'
import { repairDiagramSource } from './diagramSource'

/**
 * The header is needed because labels and links are mended only in flowcharts; it is taken off
 * again so that just the line is compared.
 */
const repair = (line: string) => repairDiagramSource(`flowchart TD\n${line}`).replace('flowchart TD\n', '')

it.each([
  'A[Start] -->|yes| B[Do it] -->|no| C[End]',
  'A["f(x) -> y"] ---> B[Say “hi” → go]',
  'A[(Store)] --> B([Round]) --> C[[Sub]] --> D{{Six}} --> E[/In/] --> F[/Up\\] --> G(((Stop)))',
  'A -- "a -> b" --> C{"list[0] (first)"}',
  'A@{ shape: rect, label: "x (y)" }',
  'subgraph one [Title]',
  'click A call show(1)',
])('leaves a sound line as it is: %s', async (line) => {
  expect(repair(line)).toBe(line)
  const { default: mermaid } = await import('mermaid')
  // A subgraph line is no whole statement without its end.
  const whole = line.startsWith('subgraph') ? `${line}\nA\nend` : line
  await mermaid.parse(`flowchart TD\n${whole}`)
})

it.each([
  ['A[Call f(x)] → B[Done]', 'A["Call f(x)"] --> B[Done]'],
  ['A[/api/users] -->|if (ok)| B{a[0] {x}}', 'A["/api/users"] -->|"if (ok)"| B{"a[0] {x}"}'],
  ['A[(a) or (b)] —> B[[Run f(x)]]；', 'A["(a) or (b)"] --> B[["Run f(x)"]]'],
  ['A[“quoted (x)”] -> B["say "hi" now"]', 'A["quoted (x)"] --> B["say #quot;hi#quot; now"]'],
  ['// a remark', '%% a remark'],
])('mends %s', async (line, mended) => {
  expect(repair(line)).toBe(mended)
  const { default: mermaid } = await import('mermaid')
  // Z gives the diagram a node even where the mended line is only a comment.
  await mermaid.parse(`flowchart TD\nZ\n${mended}`)
})
