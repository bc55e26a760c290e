/*
 * Turns the text of a diagram into an SVG data address and its width. Calls wait in one chain,
 * because each one sets mermaid's shared settings before it renders, and another in between could
 * change the theme.
 */
import { repairDiagramSource } from './diagramSource'

export interface Drawing {
  readonly url: string
  readonly width: number
}

let last: Promise<unknown> = Promise.resolve()

/** Draws one diagram at a time: the library keeps its settings to itself. */
export function drawDiagram(id: string, source: string, isDark: boolean): Promise<Drawing> {
  const drawing = last.then(() => draw(id, source, isDark))
  // The chain goes on from a caught copy: a failed diagram rejects for its own caller, and the
  // next is still drawn.
  last = drawing.catch(() => {})
  return drawing
}

async function draw(id: string, source: string, isDark: boolean): Promise<Drawing> {
  const { default: mermaid } = await import('mermaid')
  const root = getComputedStyle(document.documentElement)
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    suppressErrorRendering: true,
    theme: isDark ? 'dark' : 'neutral',
    fontFamily: root.fontFamily || 'sans-serif',
    // Text of the drawing itself, not HTML in it: images show only that everywhere.
    htmlLabels: false,
  })
  const { svg } = await mermaid.render(id, repairDiagramSource(source))
  const drawn = new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement
  // A viewBox of "0 0 320 180" gives 320 and 180. A missing one gives just [0], so both fall back
  // to 0 and the check below throws.
  const [, , width = 0, height = 0] = (drawn.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  if (!(width > 0) || !(height > 0)) throw new Error('the diagram is empty')
  drawn.setAttribute('width', String(width))
  drawn.setAttribute('height', String(height))
  return { url: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(drawn))}`, width }
}
