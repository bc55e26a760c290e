/*
 * Converts an Obsidian style sheet into one theme for each mode in which it sets a usable
 * background and text. The variables of each mode are resolved against one another, read into a
 * palette by role, and spread over the app's colours, from which the settable ones are kept. The
 * report covers all modes together, so its numbers are gathered across the loop.
 */
import { parseThemeColor } from '../ownColors'
import { settableColors } from '../readableColors'
import { collectThemeVariables, resolveVariables } from './cssVariables'
import { buildThemeColors, type ConvertedTheme, PALETTE_ROLES, type PaletteRole, readPalette, typeOf } from './palette'
import type { Conversion } from './vsCode'

/** A theme sets the meaning of a colour, or the scale from which Obsidian takes it. */
const variableNames: { readonly [Role in PaletteRole]: readonly string[] } = {
  background: ['--background-primary', '--color-base-00'],
  text: ['--text-normal', '--color-base-100'],
  sidebar: ['--background-secondary', '--color-base-20'],
  raised: ['--menu-background', '--modal-background'],
  input: ['--background-modifier-form-field'],
  border: ['--background-modifier-border', '--color-base-30'],
  mutedText: ['--text-muted', '--color-base-70'],
  faintText: ['--text-faint', '--color-base-50'],
  link: ['--text-accent', '--link-color', '--color-accent'],
  accent: ['--interactive-accent', '--color-accent', '--text-accent'],
  danger: ['--text-error', '--color-red'],
  warning: ['--text-warning', '--color-orange'],
  success: ['--text-success', '--color-green'],
  keyword: ['--code-keyword', '--color-pink', '--color-purple'],
  string: ['--code-string', '--color-green'],
  comment: ['--code-comment', '--text-faint'],
  constant: ['--code-value', '--color-purple', '--color-orange'],
  function: ['--code-function', '--color-yellow', '--color-blue'],
  punctuation: ['--code-punctuation', '--text-muted'],
}

/** Undefined for a style sheet without colours for a page. */
export function convertObsidianTheme(css: string, name: string): Conversion | undefined {
  const themes: ConvertedTheme[] = []
  // A set, because a role missing from both light and dark must be reported once.
  const derived = new Set<PaletteRole>()
  const unresolved: string[] = []
  const protectedColors = new Set<string>()
  let resolvedRoles = 0
  for (const [mode, variables] of collectThemeVariables(css)) {
    // A variable is passed over unless its resolved value parses as a colour. A reference that
    // stays unresolved therefore leads to the next name in the list instead of ending the search.
    const palette = readPalette((role) =>
      variableNames[role]
        .map((variable) => resolveVariables(variables.get(variable) ?? '', variables))
        .find((value) => parseThemeColor(value)),
    )
    if (!palette) {
      // Only this mode is lost; the other one can still become a theme.
      unresolved.push(`mode:${mode}`)
      continue
    }
    const { colors, isProtected } = settableColors(buildThemeColors(palette))
    // "base" says nothing about light or dark, so there the background's brightness decides.
    themes.push({ name, type: mode === 'base' ? typeOf(palette) : mode, colors })
    const missing = PALETTE_ROLES.filter((role) => !palette[role])
    for (const role of missing) derived.add(role)
    for (const id of isProtected) protectedColors.add(id)
    // The best mode counts: if light has 15 of the 19 roles and dark has 17, this ends at 17,
    // while derivedRoles still lists what either of them lacks.
    resolvedRoles = Math.max(resolvedRoles, PALETTE_ROLES.length - missing.length)
  }
  if (!themes.length) return undefined
  return {
    themes,
    report: {
      source: 'obsidian',
      resolvedRoles,
      derivedRoles: [...derived],
      unresolved,
      skippedProtected: protectedColors.size,
    },
  }
}
