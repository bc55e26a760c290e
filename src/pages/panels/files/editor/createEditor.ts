/*
 * Sets up a CodeMirror editor for one file, as code or as Markdown, and returns the few operations
 * that the panel needs. Typing reaches the caller through the update listener and onEdit. Text
 * from the disk or another window comes in through setSaved and follow, is cut down to the
 * differing part and is marked remote, so that the listener does not report it back. Both
 * directions share savedDoc, against which each local edit is compared.
 */
import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { bracketMatching, indentOnInput } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { highlightSelectionMatches, openSearchPanel, search, searchKeymap } from '@codemirror/search'
import { Compartment, EditorState, type Extension, Prec, Text, Transaction } from '@codemirror/state'
import { drawSelection, EditorView, highlightSpecialChars, keymap, lineNumbers } from '@codemirror/view'
import { insertTableTemplate, toggleBold } from './editorCommands'
import { codeColors, codeEditorTheme, proseColors, proseEditorTheme } from './editorThemes'
import type { FileViewKind } from './fileViewKind'
import { type DrawBlock, livePreview } from './markdown/livePreview'

export interface EditorOptions {
  readonly parent: HTMLElement
  /**
   * What the editor shows at first. It may differ from savedText, which serves only as the base
   * for isModified.
   */
  readonly text: string
  readonly savedText: string
  readonly isEditable: boolean
  readonly view: FileViewKind
  readonly isDark: boolean
  readonly label: string
  /** The words of the search panel by their English ones. */
  readonly phrases: Readonly<Record<string, string>>
  readonly drawBlock: DrawBlock
  /**
   * Gets the text as a function, so the whole document is joined into a string only if the
   * receiver asks for it.
   */
  readonly onEdit: (text: () => string, isModified: boolean) => void
}

export type FileEditor = ReturnType<typeof createEditor>

/** The code editor as the file panel uses it. */
export function createEditor(options: EditorOptions) {
  const { parent, view: kind, onEdit } = options
  // Each compartment lets one part of the setup be exchanged later while document, selection and
  // undo history stay.
  const theme = new Compartment()
  const language = new Compartment()
  const access = new Compartment()
  const isProse = kind.kind === 'markdown'
  const themeFor = (isDark: boolean) =>
    isProse
      ? proseEditorTheme(isDark)
      : codeEditorTheme(
          { background: 'transparent', text: 'var(--text-primary)', comment: 'var(--code-comment)' },
          isDark,
        )
  const accessFor = (isEditable: boolean): Extension => [
    EditorState.readOnly.of(!isEditable),
    EditorView.contentAttributes.of({ 'aria-label': options.label, 'aria-readonly': String(!isEditable) }),
  ]
  const lineEnd = lineEndOf(options.text)
  // Filled right after the editor exists, because toText needs the state's line separator. The
  // listener reads it only on later changes.
  let savedDoc: Text

  const editor = new EditorView({
    parent,
    state: EditorState.create({
      doc: options.text,
      extensions: [
        lineEnd ? EditorState.lineSeparator.of(lineEnd) : [],
        theme.of(themeFor(options.isDark)),
        access.of(accessFor(options.isEditable)),
        EditorState.phrases.of(options.phrases),
        EditorView.lineWrapping,
        highlightSpecialChars(),
        history(),
        drawSelection(),
        indentOnInput(),
        search({ top: true }),
        highlightSelectionMatches(),
        isProse ? proseTools(options.drawBlock) : [lineNumbers(), bracketMatching(), closeBrackets(), language.of([])],
        codeColors,
        keymap.of([...closeBracketsKeymap, ...searchKeymap, ...historyKeymap, ...defaultKeymap, indentWithTab]),
        EditorView.updateListener.of(({ docChanged, state, transactions }) => {
          const isRemote = transactions.some((transaction) => transaction.annotation(Transaction.remote))
          // Comparing documents instead of setting a flag means that typing a letter and deleting
          // it again reports the text as unmodified.
          if (docChanged && !isRemote) onEdit(() => state.sliceDoc(), !state.doc.eq(savedDoc))
        }),
      ],
    }),
  })
  savedDoc = editor.state.toText(options.savedText)

  // The language arrives later, so the code stands without its syntax colours until then.
  if (kind.kind === 'code') {
    void kind.lang.load().then((support) => editor.dispatch({ effects: language.reconfigure(support) }))
  }

  /** Shows what others have written. It is no edit of the user, so nobody is told of it. */
  function takeOver(next: Text): void {
    const { doc } = editor.state
    if (doc.eq(next)) return
    editor.dispatch({ changes: changeBetween(doc, next), annotations: Transaction.remote.of(true) })
  }

  return {
    focus: () => editor.focus(),
    openSearch: () => openSearchPanel(editor),
    /** What lies on the disk now. Where nothing was changed here, the editor shows it. */
    setSaved(text: string, isModified: boolean) {
      // The base moves even when the user has changes of their own; in that case the shown text
      // stays as it is.
      savedDoc = editor.state.toText(text)
      if (!isModified) takeOver(savedDoc)
    },
    /** What was written in another window. */
    follow: (text: string) => takeOver(editor.state.toText(text)),
    setAccess: (isEditable: boolean) => editor.dispatch({ effects: access.reconfigure(accessFor(isEditable)) }),
    setDark: (isDark: boolean) => editor.dispatch({ effects: theme.reconfigure(themeFor(isDark)) }),
    /** Writes another text in the place of a block that is drawn there. */
    replaceBlock(place: HTMLElement, source: string, text: string) {
      const from = editor.posAtDOM(place)
      const former = editor.state.doc.slice(from, from + source.length)
      // The block may have changed since the table was drawn. Writing over other text would
      // destroy it, so nothing happens then.
      if (former.toString() !== source) return
      // The offsets count from the start of the block, hence from is added below. Changing one
      // cell thus replaces only the differing characters.
      const { from: start, to, insert } = changeBetween(former, Text.of(text.split('\n')))
      editor.dispatch({ changes: { from: from + start, to: from + to, insert }, userEvent: 'input' })
    },
    /** Puts the caret beside a block. */
    leaveBlock(place: HTMLElement, source: string, side: 'above' | 'below') {
      const from = editor.posAtDOM(place)
      // For a block at 10 with 20 characters, above gives 9, the end of the line before, and below
      // gives 31, the start of the line after. The clamp covers blocks at either end of the
      // document.
      const anchor = side === 'above' ? from - 1 : from + source.length + 1
      editor.focus()
      editor.dispatch({ selection: { anchor: Math.max(0, Math.min(anchor, editor.state.doc.length)) } })
    },
    /** Puts the caret at the start of a line, in the middle of the view. */
    showLine(number: number) {
      const line = editor.state.doc.line(Math.max(1, Math.min(number, editor.state.doc.lines)))
      editor.dispatch({
        selection: { anchor: line.from },
        effects: EditorView.scrollIntoView(line.from, { y: 'center' }),
      })
    },
    destroy: () => editor.destroy(),
  }
}

const proseTools = (drawBlock: DrawBlock): Extension => [
  markdown({ base: markdownLanguage, codeLanguages: languages }),
  livePreview(drawBlock),
  proseColors,
  Prec.high(
    keymap.of([
      { key: 'Mod-b', run: toggleBold },
      {
        key: 'Enter',
        // On a line other than /table this returns false, and Enter goes on to the key bindings
        // that follow.
        run: (view) => insertTableTemplate(view, view.state.selection.main.head, { requireSlashCommand: true }),
      },
    ]),
  ),
]

/** So that a file is written back with the line ends that it had, also where they are mixed. */
export function lineEndOf(text: string): string | undefined {
  // Without a \r CodeMirror's default, which joins lines with \n, gives the text back unchanged.
  if (!text.includes('\r')) return undefined
  // A lone \n or lone \r means mixed ends. Splitting only at \n then leaves each \r as a character
  // in its line, so a\r\nb\n comes back exactly.
  return /[^\r]\n|^\n|\r(?!\n)/.test(text) ? '\n' : '\r\n'
}

/** Only what differs, so that caret and scrolling stay where they are. */
function changeBetween(from: Text, to: Text) {
  const [a, b] = [from.toString(), to.toString()]
  const most = Math.min(a.length, b.length)
  let start = 0
  while (start < most && a[start] === b[start]) start++
  let end = 0
  // The bound keeps the common end from overlapping the common start. From aa to aaa the start is
  // 2 and the end 0, so one a is inserted at 2.
  while (end < most - start && a[a.length - 1 - end] === b[b.length - 1 - end]) end++
  return { from: start, to: a.length - end, insert: to.slice(start, b.length - end) }
}
