/*
 * Turns the source of a diagram into an SVG data URL with its size. Calls wait in one queue, and
 * each sets mermaid up anew with the page's present font and colours before rendering.
 */
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { repairDiagramSource } from './diagramSource'

export interface Drawing {
  readonly url: string
  readonly width: number
  readonly height: number
}

const inOrder = createWorkQueue()

/** Draws one diagram at a time: the library keeps its settings to itself. */
export function drawDiagram(id: string, source: string, isDark: boolean): Promise<Drawing> {
  return inOrder(() => draw(id, source, isDark))
}

async function draw(id: string, source: string, isDark: boolean): Promise<Drawing> {
  const { default: mermaid } = await import('mermaid')
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    suppressErrorRendering: true,
    theme: 'base',
    themeVariables: diagramColors(isDark),
    fontFamily: getComputedStyle(document.body).fontFamily,
  })
  const { svg } = await mermaid.render(id, source).catch((failure) => {
    // Mending is tried only after a failure, so a source that renders is never altered. If it
    // changes nothing, a second try would fail alike, and the first error is passed on.
    const repaired = repairDiagramSource(source)
    if (repaired === source) throw failure
    return mermaid.render(id, repaired)
  })
  const drawn = new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement
  // "0 0 320 180" gives 320 and 180. Without a viewBox both end as 0 and are refused below.
  const [, , width = 0, height = 0] = (drawn.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  // Written as a negation so that NaN is refused too, which "width <= 0" would let through.
  if (!(width > 0) || !(height > 0)) throw new Error('the diagram is empty')
  // Shown as an image, an SVG takes its natural size from these attributes.
  drawn.setAttribute('width', String(width))
  drawn.setAttribute('height', String(height))
  return {
    url: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(drawn))}`,
    width,
    height,
  }
}

/** The page's own colours, as quiet as the text around the diagram. */
function diagramColors(darkMode: boolean): Readonly<Record<string, string | boolean>> {
  const style = getComputedStyle(document.documentElement)
  // Read anew for each drawing, so a changed theme shows in the next one.
  const color = (name: string) => style.getPropertyValue(`--${name}`).trim()
  const surface = color('surface-raised')
  const line = color('border-control')
  const text = color('text-primary')
  return {
    darkMode,
    background: color('surface-sunken'),
    primaryColor: surface,
    primaryTextColor: text,
    primaryBorderColor: line,
    secondaryColor: color('message-user-surface'),
    tertiaryColor: color('surface-sunken'),
    lineColor: color('text-tertiary'),
    textColor: text,
    edgeLabelBackground: color('surface-sunken'),
    clusterBorder: line,
  }
}
