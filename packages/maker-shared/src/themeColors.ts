/** Every colour of the pages: its name, its values in the light and the dark theme, and what it paints. */
// Text colours reach 4.5:1 on every surface they stand on; a test holds them to it.
export const THEME_COLORS = [
  ['surface-app', '#ffffff', '#1c1c1f', 'the workspace'],
  ['surface-sidebar', '#f6f6f7', '#161618', 'the sidebars'],
  ['surface-translucent-sidebar', '#f6f6f7', '#161618', 'the left sidebar over a translucent window'],
  ['surface-on-card', '#ffffff', '#232327', 'cards and what lies on them'],
  ['surface-raised', '#ffffff', '#27272b', 'menus, dialogs and notices'],
  ['surface-sunken', '#f3f3f5', '#151517', 'wells, keys and code'],
  ['surface-input', '#ffffff', '#19191c', 'fields to type in'],
  ['surface-hover', 'rgb(24 24 32 / 0.05)', 'rgb(255 255 255 / 0.06)', 'a row or button under the pointer'],
  ['surface-selected', 'rgb(24 24 32 / 0.08)', 'rgb(255 255 255 / 0.1)', 'the chosen row'],
  ['surface-control-hover', '#f5f5f7', '#2d2d32', 'a button with an outline under the pointer'],
  ['surface-segments', '#ececef', '#151517', 'the ground of a row of choices'],
  ['surface-segment-chosen', '#ffffff', '#36363d', 'the chosen one of them'],
  ['surface-tooltip', '#2a2a30', '#3b3b42', 'tooltips'],
  ['text-on-tooltip', '#f7f7f8', '#f4f4f6', 'text of tooltips'],
  ['border-subtle', '#eaeaed', '#2b2b30', 'lines between regions'],
  ['border-default', '#dedee3', '#38383f', 'outlines of cards and menus'],
  ['border-control', '#c6c6ce', '#4d4d57', 'outlines of fields and buttons'],
  ['text-primary', '#1c1c21', '#ececef', 'text'],
  ['text-secondary', '#5b5b66', '#adadb7', 'text beside the main text'],
  ['text-tertiary', '#6a6a75', '#9696a1', 'hints, counts and times'],
  ['text-placeholder', '#6f6f7a', '#92929d', 'what an empty field says'],
  ['text-accent', '#2559b5', '#92b6fb', 'links and the chosen thing'],
  ['text-on-accent', '#ffffff', '#ffffff', 'text on the accent'],
  ['accent', '#2d64c8', '#3b6fd2', 'the main action'],
  ['accent-hover', '#2556b0', '#4679dc', 'the main action under the pointer'],
  ['accent-surface', 'rgb(45 100 200 / 0.1)', 'rgb(122 165 247 / 0.16)', 'a quiet ground in the accent'],
  ['selection-surface', 'rgb(45 100 200 / 0.28)', 'rgb(122 165 247 / 0.34)', 'text that the user has marked'],
  ['focus-ring', '#2d64c8', '#82abf8', 'the ring around what has the focus'],
  ['danger', '#c03630', '#c5413b', 'an action that destroys'],
  ['danger-hover', '#a92d28', '#d04c46', 'the same under the pointer'],
  ['text-danger', '#b42f29', '#f39a94', 'errors'],
  ['text-warning', '#855400', '#e6b566', 'warnings'],
  ['text-success', '#1c6f41', '#7fcf9f', 'successes'],
  ['card-status-done', '#1f7a48', '#5dbb85', 'the mark of finished work'],
  ['message-user-surface', '#f2f3f5', '#28282d', 'what the user wrote in a conversation'],
  ['diff-added-surface', 'rgb(35 134 78 / 0.11)', 'rgb(70 180 115 / 0.14)', 'a line that was added'],
  ['diff-removed-surface', 'rgb(200 55 48 / 0.09)', 'rgb(225 95 88 / 0.14)', 'a line that was removed'],
  ['diff-added-word', 'rgb(35 134 78 / 0.24)', 'rgb(70 180 115 / 0.3)', 'what is new within a line'],
  ['diff-removed-word', 'rgb(200 55 48 / 0.2)', 'rgb(225 95 88 / 0.32)', 'what is gone within a line'],
  ['code-keyword', '#8a3ea8', '#c99be8', 'words of a programming language'],
  ['code-string', '#1f6b45', '#97cfa4', 'texts in code'],
  ['code-comment', '#6a6a75', '#8f8f9a', 'comments in code'],
  ['code-constant', '#9a4a12', '#e3ae7e', 'numbers and names of fixed values in code'],
  ['code-function', '#2458a8', '#94bbf5', 'names of functions in code'],
  ['code-punctuation', '#55555f', '#b4b4bd', 'marks between the words of code'],
  ['tag-red', '#d9453d', '#ec6a62', 'the red tag of a session'],
  ['tag-orange', '#e07b22', '#f09a4c', 'the orange one'],
  ['tag-yellow', '#dcae17', '#e8c341', 'the yellow one'],
  ['tag-green', '#36a35c', '#57bf7b', 'the green one'],
  ['tag-blue', '#3878d8', '#6298ec', 'the blue one'],
  ['tag-purple', '#8d55c9', '#ad7fe0', 'the purple one'],
  ['tag-pink', '#d9569a', '#ea7fb5', 'the pink one'],
  ['tag-gray', '#8b8b95', '#92929d', 'the gray one'],
  ['tag-white', '#ffffff', '#f4f4f6', 'the white one'],
  ['switch-track-off', '#5b5b66', '#adadb7', 'the track of a switch that is off'],
  ['switch-thumb-off', '#ffffff', '#232327', 'the thumb of a switch that is off'],
  ['overlay', 'rgb(20 20 26 / 0.32)', 'rgb(0 0 0 / 0.55)', 'what lies behind a dialog'],
  ['shadow-near', 'rgb(20 20 30 / 0.08)', 'rgb(0 0 0 / 0.4)', 'the near half of a shadow'],
  ['shadow-far', 'rgb(20 20 30 / 0.12)', 'rgb(0 0 0 / 0.45)', 'the far half of a shadow'],
] as const

/**
 * Taken from the first entry of each row in THEME_COLORS, so a new row adds its name here without
 * further work. It rests on the "as const" of the table: without that the names would widen to
 * string, and the compiler would accept a misspelt colour in TEXT_SURFACES or TEXTS_ON_GROUNDS.
 * With it, renaming or removing a row breaks the build wherever the old name is still written. The
 * names put together in TEXTS_ON_GROUNDS are checked too: the kind "keyword" gives "code-keyword",
 * which has to be a row of the table.
 */
export type ThemeColorId = (typeof THEME_COLORS)[number][0]
/**
 * A choice of colours by name, each of which may be left out, so whoever reads one has to expect
 * undefined. The type checks the names but not the values: any string passes. For values of
 * unknown origin isThemeColor has to be asked as well. It takes "#2d64c8" and, with two more
 * digits, "#2d64c880", but neither "#fff" nor "#2D64C8", nor the "rgb(24 24 32 / 0.05)" form that
 * some rows of the table use. A table row therefore can't be copied unseen into a theme that has
 * to pass that check.
 */
export type ThemeColors = { readonly [Id in ThemeColorId]?: string }

/** What text stands on. */
export const TEXT_SURFACES = [
  'surface-app',
  'surface-sidebar',
  'surface-on-card',
  'surface-raised',
  'surface-sunken',
] as const satisfies readonly ThemeColorId[]

/** Which text has to be readable on which ground. */
export const TEXTS_ON_GROUNDS: readonly (readonly [text: ThemeColorId, grounds: readonly ThemeColorId[]])[] = [
  ['text-primary', [...TEXT_SURFACES, 'surface-input', 'message-user-surface']],
  ['text-secondary', [...TEXT_SURFACES, 'message-user-surface']],
  ['text-tertiary', TEXT_SURFACES],
  ['text-accent', TEXT_SURFACES],
  ['text-danger', TEXT_SURFACES],
  ['text-warning', TEXT_SURFACES],
  ['text-success', TEXT_SURFACES],
  ['text-placeholder', ['surface-input']],
  ['text-on-accent', ['accent', 'danger']],
  ['text-on-tooltip', ['surface-tooltip']],
  ...(['keyword', 'string', 'comment', 'constant', 'function', 'punctuation'] as const).map(
    (kind) => [`code-${kind}`, ['surface-app', 'surface-sunken']] as const,
  ),
]

/** A theme of the user's gives the page colours in this form alone, so that nothing else gets into its styles. */
export const isThemeColor = (value: unknown): value is string =>
  typeof value === 'string' && /^#[0-9a-f]{6}([0-9a-f]{2})?$/.test(value)

/** How the theme of a file is called in the app, so that it never takes the place of a built-in one. */
export const localThemeId = (idInFile: string): string => `${idInFile}-local`
