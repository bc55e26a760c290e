/*
 * Turns a theme into style variables for the root, sets the root's `data-theme`, `dark` class and
 * colour scheme, and then tells the listeners. A token that the theme leaves out is filled from
 * the registry, both in the style text and when a single colour is asked for. One shared instance
 * holds the current theme, which is undefined until the first one is applied.
 */
import { appColors } from './appColors'
import type { ThemeType } from './colorRegistry'
import type { ThemeBrand } from './themeBrand'

export interface PageTheme {
  readonly id: string
  readonly name: string
  readonly type: ThemeType
  readonly family?: string
  /** Values of tokens by id; what a theme leaves out has the default of its type. */
  readonly colors: Readonly<Record<string, string>>
  readonly brand?: ThemeBrand
}

const styleElementId = 'marnu-theme'

/** Paints the page with one theme at a time. */
class ThemeService {
  #current: PageTheme | undefined
  #standardIcon: string | undefined
  readonly #listeners = new Set<(theme: PageTheme) => void>()

  applyTheme(theme: PageTheme): void {
    const root = document.documentElement
    this.getOrCreateThemeStyle().textContent = themeStyleText(theme)
    root.dataset.theme = theme.id
    root.classList.toggle('dark', theme.type === 'dark')
    root.style.colorScheme = theme.type
    this.#showIcon(theme.brand?.icon?.src)
    this.#current = theme
    // The current theme is set before this, so a listener that asks for it gets the new one. The
    // copy lets listeners come and go while the loop runs.
    for (const listener of [...this.#listeners]) listener(theme)
  }

  /** At the window, in the task bar. */
  #showIcon(own: string | undefined): void {
    const link = document.querySelector<HTMLLinkElement>('link[rel="icon"]')
    // Until a theme has brought an icon there is nothing to put back, so the page's link stays as
    // it is, its type included.
    if (!link || (!own && !this.#standardIcon)) return
    // Kept from the first replacement alone; later the link may hold the icon of a theme.
    this.#standardIcon ??= link.href
    // Whatever the page says of its kind was said of its own.
    link.removeAttribute('type')
    link.href = own ?? this.#standardIcon
  }

  getColor(id: string): string | undefined {
    return this.#current && (this.#current.colors[id] ?? appColors.resolveDefault(id, this.#current.type))
  }

  getCurrentTheme(): PageTheme | undefined {
    return this.#current
  }

  onDidChangeTheme(listener: (theme: PageTheme) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  getOrCreateThemeStyle(): HTMLStyleElement {
    const present = document.getElementById(styleElementId)
    if (present instanceof HTMLStyleElement) return present
    const style = document.createElement('style')
    style.id = styleElementId
    document.head.append(style)
    return style
  }
}

export const themeService = new ThemeService()

function themeStyleText(theme: PageTheme): string {
  // Goes by the registered tokens, not by the keys of the theme, so a colour with an unknown id
  // doesn't reach the style.
  const lines = appColors.getColors().map(({ id, defaults }) => `--${id}:${theme.colors[id] ?? defaults[theme.type]}`)
  return `:root{${lines.join(';')}}`
}
