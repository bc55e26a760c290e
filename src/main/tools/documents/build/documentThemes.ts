/**
 * Holds the colours that documents are drawn with, one set for each theme. The list of names also
 * gives their type, and the record is keyed by that type, so a name added to the list without its
 * colours does not compile.
 */
export const DOCS_THEME_NAMES = ['light', 'dark', 'navy'] as const
export type DocsThemeName = (typeof DOCS_THEME_NAMES)[number]

/** Colours as six hex digits. */
export interface DocsTheme {
  readonly background: string
  readonly surface: string
  readonly zebra: string
  readonly title: string
  readonly body: string
  readonly accent: string
  /** Text on an accent background. */
  readonly accentOn: string
  readonly muted: string
  readonly line: string
}

/**
 * The accent of dark is a light blue, so accentOn is nearly black there, while the other two put
 * white on a deeper blue.
 */
export const DOCS_THEMES: Readonly<Record<DocsThemeName, DocsTheme>> = {
  light: {
    background: 'FFFFFF',
    surface: 'F2F3F5',
    zebra: 'F0F2F6',
    title: '1B1F24',
    body: '2E3440',
    accent: '2F6FEB',
    accentOn: 'FFFFFF',
    muted: '6B7280',
    line: 'D8DCE2',
  },
  dark: {
    background: '14181D',
    surface: '1E242C',
    zebra: '1D242D',
    title: 'F5F7FA',
    body: 'D6DBE3',
    accent: '6AA6FF',
    accentOn: '0B1220',
    muted: '9AA3B0',
    line: '2C3440',
  },
  navy: {
    background: 'FFFFFF',
    surface: 'EEF2F7',
    zebra: 'EDF2F8',
    title: '0F2744',
    body: '243040',
    accent: '1F4E79',
    accentOn: 'FFFFFF',
    muted: '5C6470',
    line: 'D8DCE2',
  },
}
