import type { ComposerAttachment } from '../../../stores/composerDrafts'

/** Its points are fractions of the picture's width and height. */
export type Stroke = NonNullable<ComposerAttachment['annotation']>['strokes'][number]

/** They stand out from any picture, whatever the theme of the page is. */
const STROKE_COLOR = '#e5322d'
const OUTLINE_COLOR = '#ffffff'

const lineWidthFor = (width: number, height: number) => Math.max(2, Math.min(width, height) * 0.008)

/** All lines twice, so that each has an edge on any ground. */
export function drawAnnotationStrokes(
  context: CanvasRenderingContext2D,
  strokes: readonly Stroke[],
  width: number,
  height: number,
): void {
  const lineWidth = lineWidthFor(width, height)
  context.lineCap = 'round'
  context.lineJoin = 'round'
  for (const [color, drawnWidth] of [
    [OUTLINE_COLOR, lineWidth * 1.8],
    [STROKE_COLOR, lineWidth],
  ] as const) {
    context.strokeStyle = color
    context.lineWidth = drawnWidth
    for (const { points } of strokes) {
      const [first, ...others] = points.map(({ x, y }) => ({ x: x * width, y: y * height }))
      if (!first) continue
      context.beginPath()
      context.moveTo(first.x, first.y)
      // A tap leaves a dot.
      for (const { x, y } of others.length ? others : [{ x: first.x + 0.1, y: first.y }]) context.lineTo(x, y)
      context.stroke()
    }
  }
}
