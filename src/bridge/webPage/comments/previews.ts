/*
 * Tries out style and text changes on elements of the page and can undo them in any order. Each
 * change is kept as an override with a function that brings back the former state, and is live
 * until commitPreviews gives it a marker number. Live ones go with revertPreviews, committed ones
 * once keepPreviewsOf no longer gets their number.
 */
import { PREVIEW_PROPERTIES, type ProposedChange } from '@marnu/maker-shared/webBrowserView'

interface Override {
  readonly element: Element
  /** A style, or "text". */
  readonly property: string
  /** Brings back what was there before. */
  restore: () => void
  /** Once it is committed. */
  markerNumber?: number
}

/** In the order in which they were tried out. */
let overrides: Override[] = []

const isLive = ({ markerNumber }: Override) => markerNumber === undefined

function drop(isDropped: (override: Override) => boolean): void {
  for (const override of overrides.filter(isDropped)) {
    const { element, property, restore } = override
    // Say opacity was 1, marker 1 made it 0.5 and marker 2 then 0.2. Dropping marker 1 leaves 0.2
    // and hands its way back to marker 2, so dropping that one later restores 1.
    const later = overrides.slice(overrides.indexOf(override) + 1)
    const successor = later.find((other) => other.element === element && other.property === property)
    // What was tried out after it stays, and goes back to what was there before both.
    if (successor) successor.restore = restore
    else restore()
    overrides = overrides.filter((other) => other !== override)
  }
}

function remember(element: Element, property: string, restore: () => void): void {
  // Only the first live change notes the former state. A second one would note the preview itself.
  const isKnown = overrides.some((one) => isLive(one) && one.element === element && one.property === property)
  if (!isKnown) overrides.push({ element, property, restore })
}

export function applyPreview(element: Element, { styles, text }: ProposedChange): void {
  // A call carries the whole proposal, so a style it no longer names is undone.
  drop((one) => isLive(one) && one.property !== 'text' && !(one.property in styles))
  if (element instanceof HTMLElement || element instanceof SVGElement) {
    const { style } = element
    for (const property of PREVIEW_PROPERTIES) {
      const value = styles[property]
      if (typeof value !== 'string') continue
      const [before, priority] = [style.getPropertyValue(property), style.getPropertyPriority(property)]
      // If there was no value before, the empty string makes setProperty remove the property.
      remember(element, property, () => style.setProperty(property, before, priority))
      style.setProperty(property, value, 'important')
    }
  }
  if (typeof text !== 'string') {
    drop((one) => isLive(one) && one.property === 'text')
    return
  }
  // Holds the nodes themselves, not copies, so their listeners come back with them.
  const before = [...element.childNodes]
  remember(element, 'text', () => element.replaceChildren(...before))
  element.textContent = text
}

export function commitPreviews(markerNumber: number): void {
  for (const override of overrides) override.markerNumber ??= markerNumber
}

export const revertPreviews = (): void => drop(isLive)

export const keepPreviewsOf = (validMarkerNumbers: readonly number[]): void =>
  drop(({ markerNumber }) => markerNumber !== undefined && !validMarkerNumbers.includes(markerNumber))
