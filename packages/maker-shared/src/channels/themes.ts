import type { BrandImages, VisibleBounds } from '../themeBrand'
import type { ThemeColors } from '../themeColors'
import { request } from './define'

/** A theme from the user's folder. Its colours are readable, and in the one form that a page takes. */
export interface LocalTheme {
  readonly id: string
  readonly name: string
  readonly type: 'light' | 'dark'
  /** The same for the light and the dark half of one theme. */
  readonly family?: string
  readonly colors: ThemeColors
  /** Paths of the pictures that are there. */
  readonly brand?: BrandImages<string>
  /** Change with the files. */
  readonly brandRevisions?: BrandImages<string>
  readonly brandBounds?: BrandImages<VisibleBounds>
}

/** `diagnostics` names the files that are broken, or a part of them. */
export type LocalThemeList =
  | {
      readonly success: true
      readonly themes: readonly LocalTheme[]
      readonly diagnostics: readonly { readonly file: string; readonly error: string }[]
    }
  | { readonly success: false; readonly error: string }

export interface ThemeImportReport {
  readonly source: 'vscode' | 'obsidian'
  /** How many colours of the palette the file gave, and which had to be made of others. */
  readonly resolvedRoles: number
  readonly derivedRoles: readonly string[]
  readonly unresolved: readonly string[]
  /** Colours that keep their meaning in every theme. */
  readonly skippedProtected: number
}

export interface ThemeImport {
  readonly written: readonly {
    readonly path: string
    readonly id: string
    readonly name: string
    readonly type: 'light' | 'dark'
  }[]
  readonly report: ThemeImportReport
}

/** The user's own themes: files in a folder of theirs. */
export const themeChannels = {
  localThemes: {
    list: request<() => LocalThemeList>('local-themes:list'),
    write:
      request<
        (request: {
          baseId: string
          theme: unknown
        }) => { success: true; path: string; finalId: string } | { success: false; error: string }
      >('local-themes:write'),
    openDir:
      request<() => { success: true; path: string } | { success: false; error: string }>('local-themes:open-dir'),
    /** Asks for the file of another editor's theme. Null when the user chose none. */
    import: request<() => ThemeImport | null>('local-themes:import'),
  },
}
