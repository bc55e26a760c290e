/** Left and top from the start of the document. */
export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface PlanOptions {
  /** What the picture shows. */
  readonly space: 'viewport' | 'element' | 'document'
  readonly scroll?: { readonly x: number; readonly y: number }
  /**
   * Without it, nothing counts as out of view.
   */
  readonly viewport?: { readonly width: number; readonly height: number }
  readonly elementRect?: Box
  readonly maxLabels?: number
}

/** Where a thing lies in the picture. */
export interface Annotation extends Box {
  readonly ref: string
}

export interface OverlayItem {
  readonly ref: string
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

const MAX_LABELS = 100

/**
 * Boxes that share only an edge do not touch: one from 0 to 10 and one from 10 on stay apart.
 */
const touch = (a: Box, b: Box): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

/** Which things get a label in a picture, and where they lie in it. */
export function planAnnotations(inputs: readonly Annotation[], options: PlanOptions) {
  const { space, scroll, viewport, elementRect, maxLabels = MAX_LABELS } = options
  if (space === 'viewport' && !scroll) throw new Error("planAnnotations: scroll is required when space is 'viewport'")
  if (space === 'element' && !elementRect) {
    throw new Error("planAnnotations: elementRect is required when space is 'element'")
  }
  const visible = space === 'viewport' && scroll && viewport ? { ...scroll, ...viewport } : undefined
  const origin = (space === 'viewport' ? scroll : space === 'element' ? elementRect : undefined) ?? { x: 0, y: 0 }
  // Things outside the element drop out here and do not count as skipped.
  const shown = space === 'element' && elementRect ? inputs.filter((input) => touch(input, elementRect)) : inputs
  const overlayItems: OverlayItem[] = []
  const annotations: Annotation[] = []
  let skipped = 0
  for (const { ref, x, y, width, height } of shown) {
    // With a scroll of y 500, a thing at y 520 lies at y 20 in the picture; the overlay item keeps
    // 520, from the start of the document.
    const annotation = { ref, x: x - origin.x, y: y - origin.y, width, height }
    const isVisible = !visible || touch({ x, y, width, height }, visible)
    // A thing out of view is counted as skipped but still gets its annotation; one in view beyond
    // the label limit is only counted. With a limit of 1 and three things in view, one is labelled
    // and two are skipped.
    if (!isVisible || overlayItems.length >= maxLabels) {
      skipped += 1
      if (!isVisible) annotations.push(annotation)
      continue
    }
    overlayItems.push({ ref, x, y, w: width, h: height })
    annotations.push(annotation)
  }
  return { overlayItems, annotations, skipped }
}
