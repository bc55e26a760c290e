/*
 * Keeps a colour that stands out from every background; otherwise blends it in twenty steps
 * towards black and towards white, and returns the passing blend nearest to it.
 */
import { contrast, mix, type Rgb } from './colors'

const requiredContrast = 3.2
const steps = 20
const targets: readonly Rgb[] = [
  { r: 0, g: 0, b: 0 },
  { r: 255, g: 255, b: 255 },
]

/** A colour near the given one that a switch can be told by on every background. */
export function deriveUncheckedSwitchColor(color: Rgb, backgrounds: readonly Rgb[]): Rgb {
  // The worst background decides. With none, the minimum is Infinity and the colour comes back
  // unchanged.
  const lowest = (candidate: Rgb) => Math.min(...backgrounds.map((background) => contrast(candidate, background)))
  if (lowest(color) >= requiredContrast) return color
  const candidates = targets.flatMap((target) => {
    for (let step = 1; step <= steps; step++) {
      const candidate = mix(color, target, step / steps)
      const reached = lowest(candidate)
      // Stopping here leaves each target at most one candidate.
      if (reached >= requiredContrast) return [{ candidate, reached, distance: distance(color, candidate) }]
    }
    return []
  })
  // On equal distance the higher contrast wins.
  const [best] = candidates.sort((a, b) => a.distance - b.distance || b.reached - a.reached)
  if (!best) throw new Error('Unable to derive unchecked Switch colors with 3.2:1 contrast')
  return best.candidate
}

function distance(a: Rgb, b: Rgb): number {
  return (a.r - b.r) ** 2 + (a.g - b.g) ** 2 + (a.b - b.b) ** 2
}
