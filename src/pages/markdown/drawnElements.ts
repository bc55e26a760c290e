const MAX_LENGTH = 4_000_000
const MAX_ELEMENTS = 60_000

/**
 * Whether drawing an SVG could hold up the window. A short one can name parts of itself again and again, so that millions of
 * them have to be drawn.
 */
export function isTooComplex(source: string): boolean {
  if (source.length > MAX_LENGTH || /<!ENTITY|data:image\/svg/i.test(source)) return true
  const { documentElement } = new DOMParser().parseFromString(source, 'image/svg+xml')
  try {
    return countDrawn(documentElement) > MAX_ELEMENTS
  } catch {
    // Too deep to be counted.
    return true
  }
}

function countDrawn(root: Element): number {
  const counts = new Map<Element, number>()
  const styled = [...root.querySelectorAll('style')].flatMap(({ textContent }) => referencesIn(textContent))
  const count = (element: Element): number => {
    const known = counts.get(element)
    if (known !== undefined) return known
    // What stands in itself is not drawn.
    counts.set(element, 0)
    const named = [...element.attributes].flatMap(({ name, value }) =>
      /(^|:)href$/.test(name) ? value.trim().replace(/^#/, '') : referencesIn(value),
    )
    const parts = [...named, ...styled].flatMap((id) => root.querySelector(`#${CSS.escape(id)}`) ?? [])
    const sum = [...element.children, ...parts].reduce((total, part) => total + count(part), 1)
    counts.set(element, sum)
    return sum
  }
  return count(root)
}

function referencesIn(style: string): readonly string[] {
  return [...style.matchAll(/url\(\s*["']?#([^"')]+)/g)].flatMap(([, id]) => id?.trim() ?? [])
}
