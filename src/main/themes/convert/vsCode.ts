/*
 * Converts the text of a VS Code colour theme into a single theme of the app. The JSON is parsed
 * and checked for its shape first; then each role is looked up among the workbench colours and,
 * failing that, among the token colours. The palette that results is spread over the app's colour
 * ids, and the report tells which roles had to be derived. A file that merely includes another one
 * yields a report without themes, which the importer turns into an error of its own.
 */
import type { ThemeImportReport } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { type ParseError, parse } from 'jsonc-parser'
import { parseThemeColor } from '../ownColors'
import { settableColors } from '../readableColors'
import { buildThemeColors, type ConvertedTheme, PALETTE_ROLES, type PaletteRole, readPalette, typeOf } from './palette'

/**
 * What a converter hands to the importer. An empty list of themes is a valid result, so a caller
 * must check for it before it writes anything.
 */
export interface Conversion {
  readonly themes: readonly ConvertedTheme[]
  readonly report: ThemeImportReport
}

/** The workbench's colours for a role, the closest first. */
const workbenchColors: { readonly [Role in PaletteRole]?: readonly string[] } = {
  background: ['editor.background'],
  text: ['editor.foreground', 'foreground'],
  sidebar: ['sideBar.background', 'activityBar.background'],
  raised: ['menu.background', 'quickInput.background', 'editorWidget.background', 'dropdown.background'],
  input: ['input.background'],
  border: ['sideBar.border', 'panel.border', 'editorGroup.border'],
  mutedText: ['descriptionForeground', 'sideBar.foreground'],
  faintText: ['input.placeholderForeground', 'editorLineNumber.foreground'],
  link: ['textLink.foreground', 'editorLink.activeForeground', 'terminal.ansiBlue'],
  accent: ['button.background', 'activityBarBadge.background', 'focusBorder'],
  danger: ['errorForeground', 'editorError.foreground', 'terminal.ansiRed'],
  warning: ['editorWarning.foreground', 'terminal.ansiYellow'],
  success: ['gitDecoration.untrackedResourceForeground', 'terminal.ansiGreen'],
}
/**
 * The roles for code, which the workbench table lacks. The narrower scope stands first, so
 * "constant.numeric" is tried before "constant".
 */
const tokenScopes: { readonly [Role in PaletteRole]?: readonly string[] } = {
  keyword: ['keyword.control', 'keyword', 'storage.type', 'storage'],
  string: ['string.quoted', 'string'],
  comment: ['comment.line', 'comment'],
  constant: ['constant.numeric', 'constant'],
  function: ['entity.name.function', 'support.function'],
  punctuation: ['punctuation.separator', 'punctuation'],
}

/** Undefined for what is no theme of VS Code, or has no colours for a page. */
export function convertVsCodeTheme(text: string, fallbackName: string): Conversion | undefined {
  // Undefined here means no theme at all, whereas a theme without a palette may still be reported
  // below.
  const theme = readVsCodeTheme(text)
  if (!theme) return undefined
  const workbench = isRecord(theme.colors) ? theme.colors : {}
  // Values that aren't text or don't parse as colours are skipped, so a broken first choice
  // doesn't hide a good second one.
  const palette = readPalette((role) => {
    const color = workbenchColors[role]
      ?.map((key) => textOf(workbench[key]))
      .find((value) => parseThemeColor(value ?? ''))
    return color ?? tokenScopes[role]?.map((scope) => tokenColorFor(theme, scope)).find(Boolean)
  })
  const nothing = { source: 'vscode', resolvedRoles: 0, derivedRoles: [], skippedProtected: 0 } as const
  // Without background and text, an include is the one thing left to report. Its path goes into
  // unresolved so that the message to the user can name it.
  if (!palette) {
    const include = textOf(theme.include)
    return include ? { themes: [], report: { ...nothing, unresolved: [`include:${include}`] } } : undefined
  }
  const { colors, isProtected } = settableColors(buildThemeColors(palette))
  // Missing roles are counted against the full list: a palette with 16 of the 19 roles gives three
  // derived ones and resolvedRoles 16.
  const derivedRoles = PALETTE_ROLES.filter((role) => !palette[role])
  return {
    themes: [{ name: textOf(theme.name) || fallbackName, type: typeOf(palette), colors }],
    report: {
      source: 'vscode',
      resolvedRoles: PALETTE_ROLES.length - derivedRoles.length,
      derivedRoles,
      unresolved: [],
      skippedProtected: isProtected.length,
    },
  }
}

/** JSON with comments and trailing commas. */
function readVsCodeTheme(text: string): JsonRecord | undefined {
  // The parser goes on after a mistake and returns what it could make out, so the errors have to
  // be checked to refuse a damaged file.
  const errors: ParseError[] = []
  // A byte order mark would count as an invalid character, so it goes first.
  const theme: unknown = parse(text.replace(/^\uFEFF/, ''), errors, { allowTrailingComma: true })
  if (errors.length || !isRecord(theme)) return undefined
  // A theme that only passes on another one may have neither.
  return isRecord(theme.colors) || Array.isArray(theme.tokenColors) || textOf(theme.include) ? theme : undefined
}

/** Later entries win over earlier ones, and the scope itself over one that holds it. */
function tokenColorFor({ tokenColors }: JsonRecord, wanted: string): string | undefined {
  // Holds the best match so far on a broader scope, in case no entry names the wanted one itself.
  let ofParent: string | undefined
  // Walking backwards makes the first hit the latest entry. The copy keeps reverse from reordering
  // the parsed theme, which is searched again for other scopes.
  for (const entry of Array.isArray(tokenColors) ? [...tokenColors].reverse() : []) {
    const color = isRecord(entry) && isRecord(entry.settings) ? textOf(entry.settings.foreground) : undefined
    // An entry that sets only a font style, or an unreadable colour, must not hide an earlier one
    // with a usable colour.
    if (!color || !parseThemeColor(color)) continue
    const { scope } = entry as JsonRecord
    // Scopes come as an array or as one text with commas: "keyword, storage" gives both names,
    // trimmed.
    const scopes = (Array.isArray(scope) ? scope : String(scope ?? '').split(',')).map((one) => String(one).trim())
    if (scopes.includes(wanted)) return color
    // The dot keeps to whole segments: "string" holds "string.quoted", but "str" doesn't. The
    // search goes on, as an earlier entry may still name the scope exactly.
    if (scopes.some((one) => one && wanted.startsWith(`${one}.`))) ofParent ??= color
  }
  return ofParent
}
