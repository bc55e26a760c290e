/*
 * Describes the place in a page that a comment is about: its element, its surroundings and, for a
 * comment on an element, its styles and the rules they come from. `buildCapturePayload` puts the
 * whole together and calls the other functions through `attempt`, so that one failing description
 * becomes null and the rest still goes out. Lengths, steps and rules are capped, which keeps the
 * payload and the work small on huge pages. Nothing here changes the page.
 */
import { type DesignBaseline, type PageCapture, PREVIEW_PROPERTIES } from '@marnu/maker-shared/webBrowserView'

const MOST_LABEL_CHARS = 80
const MOST_NEARBY_CHARS = 300
const MOST_STEPS = 6
const MOST_PATH_STEPS = 12
const MOST_RULES = 20_000
const TRACKED = [...PREVIEW_PROPERTIES, 'font-family', 'font-weight', 'padding', 'margin', 'border-radius']
/**
 * Ids such as `:r1:` or `42` don't pass and are treated as if the element had none.
 */
const SOUND_ID = /^[a-z][\w-]*$/i
/** Longer ones, and those with a run of digits, are made by programs and change with the next build. */
const SOUND_CLASS = /^(?!.*\d{4})[a-z][\w-]{0,40}$/i
const ROLES: Readonly<Record<string, string>> = {
  ...{ button: 'button', select: 'combobox', textarea: 'textbox', img: 'img', nav: 'navigation', main: 'main' },
  ...{ header: 'banner', footer: 'contentinfo' },
  ...{ h1: 'heading', h2: 'heading', h3: 'heading', h4: 'heading', h5: 'heading', h6: 'heading' },
}
const INPUT_ROLES: Readonly<Record<string, string>> = {
  ...{ button: 'button', submit: 'button', reset: 'button', checkbox: 'checkbox', radio: 'radio', range: 'slider' },
}

/** What can't be told of an element is missing, and the rest is told all the same. */
function attempt<Answer>(describe: () => Answer | null): Answer | null {
  try {
    return describe()
  } catch {
    return null
  }
}

const oneLine = (text: string | null | undefined) => text?.replace(/\s+/g, ' ').trim() ?? ''
const tagOf = ({ localName }: Element) => localName.toLowerCase()

export function describeTargetLabel(element: Element): string | null {
  // The attribute may hold several ids. Those that lead to no element, or to one without text, are
  // left out, and the other texts are joined in the order of the ids.
  const named = element.getAttribute('aria-labelledby')?.trim().split(/\s+/) ?? []
  const names = named.map((id) => oneLine(document.getElementById(id)?.textContent)).filter(Boolean)
  const isButton = element instanceof HTMLInputElement && /^(?:button|submit)$/.test(element.type)
  // The first source with something in it wins. The value counts only for buttons, where it is the
  // visible caption; in other fields it would be what the user has typed.
  const label =
    element.getAttribute('aria-label') ||
    names.join(' ') ||
    ['alt', 'title', 'placeholder'].map((name) => element.getAttribute(name)).find(Boolean) ||
    (isButton && element.value) ||
    element.textContent
  return oneLine(label).slice(0, MOST_LABEL_CHARS) || null
}

export function describeTargetRole(element: Element): string | null {
  const role = element.getAttribute('role')
  if (role) return role
  const tag = tagOf(element)
  if (tag === 'a') return element.hasAttribute('href') ? 'link' : null
  // Types that aren't listed, such as `email` or `date`, count as text boxes.
  if (element instanceof HTMLInputElement) return INPUT_ROLES[element.type] ?? 'textbox'
  return ROLES[tag] ?? null
}

function selectorStep(element: Element): string {
  const classes = [...element.classList].filter((name) => SOUND_CLASS.test(name)).slice(0, 2)
  const twins = [...(element.parentElement?.children ?? [])].filter(({ localName }) => localName === element.localName)
  // Counts only siblings with the same tag, as `:nth-of-type` does: the second of three `li` gets
  // `:nth-of-type(2)`, a lone one gets nothing.
  const place = twins.length > 1 ? `:nth-of-type(${twins.indexOf(element) + 1})` : ''
  return `${tagOf(element)}${classes.map((name) => `.${CSS.escape(name)}`).join('')}${place}`
}

/**
 * Climbs from the target and puts each ancestor in front until the selector matches one element:
 * `span`, then `li:nth-of-type(2) > span`, and so on. After six steps, or at the root, it returns
 * what it has, which may still match several elements. For the root element itself the result is
 * null.
 */
export function buildTargetSelector(target: Element): string | null {
  const steps: string[] = []
  let element: Element | null = target
  while (element && element !== document.documentElement && steps.length < MOST_STEPS) {
    // An id ends the climb at once, without counting the matches.
    if (SOUND_ID.test(element.id)) return [`#${CSS.escape(element.id)}`, ...steps].join(' > ')
    steps.unshift(selectorStep(element))
    const selector = steps.join(' > ')
    if (document.querySelectorAll(selector).length === 1) return selector
    element = element.parentElement
  }
  return steps.join(' > ') || null
}

/**
 * Meant for reading, not for finding: it goes up to twelve steps, as far as `html`, and has
 * neither classes nor positions.
 */
function describePath(target: Element): string {
  const steps: string[] = []
  for (let element: Element | null = target; element && steps.length < MOST_PATH_STEPS; element = element.parentElement)
    steps.unshift(tagOf(element) + (SOUND_ID.test(element.id) ? `#${element.id}` : ''))
  return steps.join(' > ')
}

export function detectThemeVariant(): 'dark' | 'light' {
  const { backgroundColor } = getComputedStyle(document.body ?? document.documentElement)
  // `rgb(…)` yields three numbers, so alpha falls back to 1. A colour in another notation counts
  // as transparent and leaves the choice to the preferred scheme below.
  const [red = 0, green = 0, blue = 0, alpha = 1] = /^rgba?\(/.test(backgroundColor)
    ? (backgroundColor.match(/[\d.]+/g) ?? []).map(Number)
    : [0, 0, 0, 0]
  // Weighs the channels by how bright they look, on a scale from 0 to 255: `rgb(0, 0, 255)` comes
  // to about 18 and is dark, `rgb(0, 255, 0)` to about 182 and is light.
  if (alpha > 0.1) return 0.2126 * red + 0.7152 * green + 0.0722 * blue < 128 ? 'dark' : 'light'
  return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
}

/** By property: the last rule that sets it. */
export function traceStyleSources(element: Element): Record<string, string> {
  const sources: Record<string, string> = {}
  let count = 0
  const walk = (rules: CSSRuleList, address: string | null): void => {
    for (const rule of rules) {
      // The count runs across all sheets. Once it is past the limit, each further walk stops at
      // its first rule, and what has been found so far is kept.
      if (++count > MOST_RULES) return
      if (rule instanceof CSSGroupingRule && !(rule instanceof CSSStyleRule)) walk(rule.cssRules, address)
      // A selector that `matches` can't take throws, and the rule is passed over like one that
      // doesn't match.
      if (!(rule instanceof CSSStyleRule) || !attempt(() => element.matches(rule.selectorText))) continue
      for (const property of TRACKED) {
        if (!rule.style.getPropertyValue(property)) continue
        // A later rule overwrites an earlier one; order alone decides, not specificity.
        sources[property] = `selector ${rule.selectorText}${address ? `, ${address}` : ''}`
      }
    }
  }
  for (const sheet of document.styleSheets) {
    const rules = attempt(() => sheet.cssRules) // those of other sites can't be read
    if (rules) walk(rules, sheet.href)
  }
  return sources
}

function describeDesign(element: Element): DesignBaseline {
  const style = getComputedStyle(element)
  // Text is given only for an element without child elements, and then untrimmed.
  return {
    styles: Object.fromEntries(TRACKED.map((property) => [property, style.getPropertyValue(property)])),
    sources: attempt(() => traceStyleSources(element)) ?? {},
    text: element.childElementCount === 0 && element.textContent?.trim() ? element.textContent : null,
  }
}

export interface Captured extends Pick<PageCapture, 'kind' | 'point' | 'region' | 'selectedText' | 'markerNumber'> {
  readonly element: Element | null
}

export function buildCapturePayload({ element, kind, point, region, ...capture }: Captured): PageCapture {
  const about = <Answer>(describe: (one: Element) => Answer | null) => attempt(() => element && describe(element))
  // Copied field by field, because `rounded` sees only own properties, and a `DOMRect` has its
  // numbers on the prototype.
  const box = region && { x: region.x, y: region.y, width: region.width, height: region.height }
  const targetSelector = about(buildTargetSelector)
  // Without a selector nobody could find the element again, so the distance is then taken from the
  // corner of the document. With the page scrolled down by 500, a point at y 250 is 750 from
  // there.
  const corner = ((targetSelector && element) || document.documentElement).getBoundingClientRect()
  return {
    ...capture,
    kind,
    point: rounded(point),
    viewport: { width: innerWidth, height: innerHeight },
    region: box && rounded(box),
    targetTag: about(tagOf),
    targetLabel: about(describeTargetLabel),
    targetRole: about(describeTargetRole),
    targetSelector,
    fromTarget: rounded({ x: point.x - corner.x, y: point.y - corner.y }),
    targetPath: about(describePath),
    // biome-ignore lint/performance/useDomNodeTextContent: scripts and hidden text are not near it
    nearbyText: about(({ parentElement }) => oneLine(parentElement?.innerText).slice(0, MOST_NEARBY_CHARS) || null),
    themeVariant: attempt(detectThemeVariant),
    designBaseline: kind === 'element' ? about(describeDesign) : null,
    immediate: kind === 'element',
  }
}

const rounded = <Place extends object>(place: Place): Place =>
  Object.fromEntries(Object.entries(place).map(([name, value]) => [name, Math.round(value)])) as Place
