/*
 * Builds the page of a card's frame as one string, and a rule that hands the window's colours on.
 * The base style reads variables such as --marnu-text without defining them, so the caller's
 * `style` has to bring them. Picture addresses in the card's markup are turned into addresses
 * under `origin` before the markup enters the body, because the page's policy admits pictures from
 * there alone.
 */
import { shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { guestColors } from '../../../common/theme/guestColors'

const BASE_STYLE = `
  html { overflow: hidden; }
  body { margin: 0; }
  body { padding: 1px; font: 13px/20px var(--marnu-font); color: var(--marnu-text); overflow-wrap: anywhere; }
  img { max-width: 100%; height: auto; -webkit-user-drag: none; user-select: none; }
  table { border-collapse: collapse; }
  [data-ghost-action], [data-ghost-link] { cursor: pointer; }
  [data-ghost-link] { color: var(--marnu-accent); }
  button { padding: 4px 10px; border: 1px solid var(--marnu-border); border-radius: 6px; background: none;
    color: inherit; font: inherit; }
  button:hover { background: var(--marnu-surface); }
  :disabled, [disabled] { opacity: 0.5; cursor: default; }
  :focus-visible { outline: 2px solid var(--marnu-accent); outline-offset: 1px; }
`
/**
 * Stands after the card's markup, and its !important outranks ordinary declarations there, inline
 * ones included.
 */
const AT_REST = `@media (prefers-reduced-motion: reduce) { *, *::before, *::after { animation: none !important;
  transition: none !important; } }`

/** The page of a card's frame. It runs nothing, and loads nothing but pictures that the app keeps. */
export function buildGhostCardDocument(html: string, style: string, origin: string): string {
  // Scripts have no directive of their own, so they fall under 'none'. Styles need
  // 'unsafe-inline', or the page's own style elements would be dropped too.
  const policy = `default-src 'none'; img-src ${origin}/media/; style-src 'unsafe-inline'`
  // Matches 64 lowercase hex digits and an ending of one to five characters; other text stays as
  // it is.
  const shown = html.replace(/marnu-media:\/\/blobs\/[\da-f]{64}\.[a-z\d]{1,5}/g, (address) => {
    const path = shownAddressOf(address)
    // An address without a path becomes empty, so the picture stays blank.
    return path ? `${origin}${path}` : ''
  })
  return `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">
    <style>${style}${BASE_STYLE}</style></head><body>${shown}<style>${AT_REST}</style></body></html>`
}

/** What the card takes over from the window around it. */
export function windowStyle(): string {
  const variables = Object.entries(guestColors()).map(([name, value]) => `${name}: ${value};`)
  return `:root { color-scheme: ${getComputedStyle(document.documentElement).colorScheme}; ${variables.join(' ')} }`
}
