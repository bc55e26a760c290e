/*
 * Defines how the editor looks: one theme for source code, one for Markdown prose, and two sets of
 * syntax colours. Both themes start from the same common rules and add their own font, spacing and
 * line styles. In createEditor the code colours go with both kinds of file, while the prose
 * colours are added for Markdown only. Most colours are CSS variables, so they follow the page's
 * styles without a new theme.
 */
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { tags } from '@lezer/highlight'

/**
 * The values go into the style rules as they are, so CSS variables and words like transparent work
 * as well as plain colours.
 */
export interface CodePalette {
  readonly background: string
  readonly text: string
  /**
   * Colours the line numbers in the gutter. Comments within the code get their colour from
   * codeColors.
   */
  readonly comment: string
}

/**
 * Falls back to the default font variable when the first one is not set. Both themes use it, the
 * prose one for code and table lines.
 */
const CODE_FONT = 'var(--app-font-code, var(--app-font-code-default))'

/**
 * Spread first into both themes, so a selector repeated there would replace the whole rule here
 * and not merge with it. The long selector for the selection follows the shape of CodeMirror's own
 * rule for a focused editor, which a shorter one would not outweigh. In the search panel the close
 * button is 24px wide and sits 8px from the edge, which just fills the 32px of padding on the
 * right.
 */
const common = {
  '&.cm-focused': { outline: 'none' },
  '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--text-primary)' },
  '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'transparent' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    background: 'var(--selection-surface)',
  },
  '.cm-searchMatch': { backgroundColor: 'var(--accent-surface)', outline: '1px solid var(--border-control)' },
  '.cm-searchMatch-selected': { outline: '1px solid var(--focus-ring)' },
  '.cm-matchingBracket, &.cm-focused .cm-matchingBracket': { backgroundColor: 'var(--surface-selected)' },
  '.cm-panels': {
    backgroundColor: 'var(--surface-sidebar)',
    color: 'var(--text-primary)',
    borderBottom: '1px solid var(--border-subtle)',
    zIndex: '1',
  },
  '.cm-panel.cm-search': { padding: '8px 32px 8px 12px', fontFamily: 'var(--app-font-ui, var(--app-font-ui-default))' },
  '.cm-panel.cm-search label': { fontSize: 'var(--text-sm)', color: 'var(--text-secondary)' },
  '.cm-panel.cm-search input[type=checkbox]': { verticalAlign: '-2px' },
  '.cm-panel.cm-search [name=close]': { top: '6px', right: '8px', width: '24px', height: '24px', fontSize: '18px' },
  // Every match is marked already.
  '.cm-panel.cm-search [name=select]': { display: 'none' },
  '.cm-textfield': {
    height: '26px',
    padding: '2px 8px',
    border: '1px solid var(--border-control)',
    borderRadius: 'var(--radius-control)',
    backgroundColor: 'var(--surface-input)',
    fontSize: 'var(--text-sm)',
  },
  '.cm-button': {
    height: '26px',
    padding: '2px 9px',
    border: '1px solid var(--border-control)',
    borderRadius: 'var(--radius-control)',
    background: 'var(--surface-on-card)',
    fontSize: 'var(--text-sm)',
  },
  '.cm-button:hover': { background: 'var(--surface-control-hover)' },
}

/** Source code with its line numbers. */
export function codeEditorTheme({ background, text, comment }: CodePalette, dark: boolean): Extension {
  // The dark flag does not choose the colours above. It tells CodeMirror which of its built-in
  // light or dark defaults apply where these rules say nothing. Sideways scrolling can be hidden
  // because createEditor turns on line wrapping, so long lines fold instead of running out of
  // view.
  return EditorView.theme(
    {
      ...common,
      '&': { height: '100%', backgroundColor: background, color: text },
      '.cm-scroller': {
        overflowX: 'hidden',
        fontFamily: CODE_FONT,
        fontSize: 'var(--app-code-font-size)',
        lineHeight: '1.5',
      },
      '.cm-content': { padding: '8px 0' },
      '.cm-line': { padding: '0 12px 0 8px' },
      '.cm-gutters': { backgroundColor: 'transparent', border: 'none', color: comment },
      '.cm-lineNumbers .cm-gutterElement': { minWidth: '2ch', padding: '0 4px 0 12px', textAlign: 'right' },
    },
    { dark },
  )
}

/** Markdown that reads like the text it will be. */
export function proseEditorTheme(dark: boolean): Extension {
  // Heading sizes are relative to the 15px of the text, so a first-level heading is 24px. A
  // quote's bar is made of two inset shadows: the upper one covers the first 28px in the page's
  // colour, and of the 30px below it a 2px strip stays visible. Code lines use a margin of 28px
  // where other lines use padding, so their background starts where the text of other lines does.
  // A code block of one line has both the first and last class, and needs the combined rule to
  // round all four corners.
  return EditorView.theme(
    {
      ...common,
      '&': { height: '100%', backgroundColor: 'transparent', color: 'var(--text-primary)' },
      '.cm-scroller': {
        overflowX: 'hidden',
        fontFamily: 'var(--app-font-ui, var(--app-font-ui-default))',
        fontSize: '15px',
        lineHeight: '1.6',
      },
      '.cm-content': { padding: '16px 0 40px', width: '100%', maxWidth: '660px', margin: '0 auto' },
      '.cm-line': { padding: '0 28px' },
      '.cm-md-heading-line': { fontWeight: '600', lineHeight: '1.35' },
      '.cm-md-heading-1': { paddingTop: '14px', fontSize: '1.6em' },
      '.cm-md-heading-2': { paddingTop: '12px', fontSize: '1.3em' },
      '.cm-md-heading-3': { paddingTop: '8px', fontSize: '1.12em' },
      '.cm-md-quote-line': {
        color: 'var(--text-secondary)',
        boxShadow: 'inset 28px 0 0 var(--surface-app), inset 30px 0 0 var(--border-control)',
        paddingLeft: '42px',
      },
      '.cm-md-marker': { color: 'var(--text-tertiary)' },
      '.cm-md-code-line, .cm-md-table-line': {
        fontFamily: CODE_FONT,
        fontSize: 'var(--app-code-font-size)',
        lineHeight: '1.6',
      },
      '.cm-md-code-line': {
        margin: '0 28px',
        padding: '0 12px',
        backgroundColor: 'var(--surface-sunken)',
      },
      '.cm-md-code-first': { paddingTop: '6px', borderRadius: 'var(--radius-control) var(--radius-control) 0 0' },
      '.cm-md-code-last': { paddingBottom: '6px', borderRadius: '0 0 var(--radius-control) var(--radius-control)' },
      '.cm-md-code-first.cm-md-code-last': { borderRadius: 'var(--radius-control)' },
      '.cm-md-preview': { padding: '4px 28px', cursor: 'text' },
    },
    { dark },
  )
}

/** The colours of code everywhere in the app. */
export const codeColors = syntaxHighlighting(
  HighlightStyle.define([
    { tag: [tags.keyword, tags.modifier, tags.operatorKeyword, tags.tagName], color: 'var(--code-keyword)' },
    { tag: [tags.string, tags.special(tags.string), tags.regexp, tags.inserted], color: 'var(--code-string)' },
    { tag: [tags.comment, tags.meta], color: 'var(--code-comment)' },
    {
      tag: [tags.number, tags.bool, tags.null, tags.atom, tags.escape, tags.attributeName, tags.constant(tags.name)],
      color: 'var(--code-constant)',
    },
    {
      tag: [tags.function(tags.variableName), tags.function(tags.propertyName), tags.definition(tags.typeName)],
      color: 'var(--code-function)',
    },
    { tag: [tags.typeName, tags.className, tags.propertyName], color: 'var(--code-function)' },
    { tag: [tags.punctuation, tags.bracket, tags.operator], color: 'var(--code-punctuation)' },
    { tag: tags.deleted, color: 'var(--text-danger)' },
    { tag: tags.invalid, color: 'var(--text-danger)' },
  ]),
)

/** Markdown marks stay, but step back behind what they mark. */
export const proseColors = syntaxHighlighting(
  HighlightStyle.define([
    { tag: tags.strong, fontWeight: '600' },
    { tag: tags.emphasis, fontStyle: 'italic' },
    { tag: tags.strikethrough, textDecoration: 'line-through' },
    { tag: [tags.link, tags.url], color: 'var(--text-accent)' },
    { tag: tags.monospace, fontFamily: CODE_FONT, fontSize: '0.88em' },
    { tag: [tags.processingInstruction, tags.contentSeparator], color: 'var(--text-tertiary)' },
  ]),
)
