/*
 * Turns strokes into a short list of boxes. Each usable stroke gives one box, near boxes are
 * merged until none can be joined, then the largest are kept and put in reading order.
 */
import type { Stroke } from './strokes'

/** Fractions of the picture's width and height. */
export interface AnnotationRegion {
  readonly x0: number
  readonly y0: number
  readonly x1: number
  readonly y1: number
}

/** Lines that are so near to each other mark one thing. */
const MERGE_MARGIN = 0.02
const MOST_REGIONS = 10

const within = (edge: number) => Math.min(Math.max(edge, 0), 1)
const rounded = (edge: number) => Math.round(edge * 1000) / 1000
const areaOf = ({ x0, y0, x1, y1 }: AnnotationRegion) => (x1 - x0) * (y1 - y0)

/** The places that the user has marked by drawing, from top to bottom. */
export function annotationRegions(strokes: readonly Stroke[]): readonly AnnotationRegion[] {
  let regions = strokes.flatMap(boxOf)
  // One pass isn't enough, since a grown box can reach one that was passed before. With boxes
  // spanning x 0.1–0.2, 0.4–0.5 and 0.2–0.4 at the same height, the first pass joins the third to
  // the first, the second pass adds the other, and a third changes nothing and ends the loop.
  for (let count = Number.POSITIVE_INFINITY; regions.length < count; ) {
    count = regions.length
    regions = regions.reduce(mergeInto, [])
  }
  // Sorting by area first means that the smallest boxes drop out beyond ten; a tap has area 0.
  return regions
    .sort((a, b) => areaOf(b) - areaOf(a))
    .slice(0, MOST_REGIONS)
    .map(({ x0, y0, x1, y1 }) => ({ x0: rounded(x0), y0: rounded(y0), x1: rounded(x1), y1: rounded(y1) }))
    .sort((a, b) => a.y0 - b.y0 || a.x0 - b.x0)
}

function boxOf({ points }: Stroke): readonly AnnotationRegion[] {
  // A single NaN would make the whole box NaN through Math.min and Math.max.
  const sound = points.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
  if (!sound.length) return []
  const [across, down] = [sound.map(({ x }) => within(x)), sound.map(({ y }) => within(y))]
  return [{ x0: Math.min(...across), y0: Math.min(...down), x1: Math.max(...across), y1: Math.max(...down) }]
}

function mergeInto(kept: AnnotationRegion[], box: AnnotationRegion): AnnotationRegion[] {
  const isNear = (other: AnnotationRegion) =>
    box.x0 <= other.x1 + MERGE_MARGIN &&
    other.x0 <= box.x1 + MERGE_MARGIN &&
    box.y0 <= other.y1 + MERGE_MARGIN &&
    other.y0 <= box.y1 + MERGE_MARGIN
  const place = kept.findIndex(isNear)
  const other = kept[place]
  if (!other) return [...kept, box]
  return kept.with(place, {
    ...{ x0: Math.min(box.x0, other.x0), y0: Math.min(box.y0, other.y0) },
    ...{ x1: Math.max(box.x1, other.x1), y1: Math.max(box.y1, other.y1) },
  })
}
