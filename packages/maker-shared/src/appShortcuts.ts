export interface ShortcutCombo {
  /** The physical key, such as "KeyA", "Digit0" or "Comma". */
  readonly code: string
  readonly meta: boolean
  readonly ctrl: boolean
  readonly alt: boolean
  readonly shift: boolean
}

/** The user's bindings by shortcut id; null means that the user unbound it. */
export type AppShortcutOverrides = { readonly [id: string]: ShortcutCombo | null }
