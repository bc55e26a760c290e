export type ThemeType = 'light' | 'dark'

export interface ColorToken {
  readonly id: string
  readonly defaults: Readonly<Partial<Record<ThemeType, string>>>
  readonly description: string
}

/** The colour tokens that a page paints with, each the style variable of its name. */
export class ColorRegistry {
  readonly #tokens = new Map<string, ColorToken>()

  registerColor(id: string, defaults: ColorToken['defaults'], description: string): string {
    if (this.#tokens.has(id)) throw new Error(`Color '${id}' is already registered.`)
    this.#tokens.set(id, { id, defaults, description })
    return id
  }

  resolveDefault(id: string, type: ThemeType): string | undefined {
    return this.#tokens.get(id)?.defaults[type]
  }

  getColors(): ColorToken[] {
    return [...this.#tokens.values()]
  }
}
