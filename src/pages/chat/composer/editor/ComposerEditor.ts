import { projectCopiedText } from '@marnu/maker-shared/references/agentReferences'
import { baseKeymap } from '@tiptap/pm/commands'
import { closeHistory, history, redo, undo } from '@tiptap/pm/history'
import { keydownHandler } from '@tiptap/pm/keymap'
import { type Node, Slice } from '@tiptap/pm/model'
import { type Command, EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import type { Mappable } from '@tiptap/pm/transform'
import { EditorView } from '@tiptap/pm/view'
import type { ComposerDocument } from '../../../stores/composerDrafts'
import {
  commandTrigger,
  completeCommand,
  deletePluginCommand,
  type KnownCommand,
  markCommand,
  setKnownCommands,
} from '../slashCommands/typedCommand'
import {
  chipPastedText,
  convertMarkerToList,
  deleteBackwards,
  expandPastedText,
  insertChip,
  type Mention,
  type MentionTrigger,
  mentionTrigger,
  newLine,
  type PastedText,
} from './composerCommands'
import { schema } from './composerSchema'
import { documentText, fromStored, isEmptyDocument, linkedParagraphsOf, toStored } from './documentText'

export interface ComposerEditorEvents {
  readonly onChange: (document: ComposerDocument | undefined) => void
  readonly onTrigger: (trigger: MentionTrigger | undefined) => void
  /** `isUrgent`: with the key that does not wait for the agent to be done. */
  readonly onSubmit: (isUrgent: boolean) => void
  readonly onFiles: (files: readonly File[]) => void
  /** A menu that belongs to the text takes keys first. */
  readonly onMenuKey: (key: string) => boolean
  /** Brings back an earlier message. True when the key had that use. */
  readonly onHistoryKey: (key: string) => boolean
  /** What the chip of a long pasted text says. */
  readonly labelPastedText: (text: string) => string
  /** What the mention of a session says that was pasted as a bare link. */
  readonly nameSession: (href: string) => string
  /** What a pasted text names when it is the path of a file. */
  readonly findPastedPath: (text: string) => Promise<Mention | undefined> | undefined
  /** The user wants to see what the message names. */
  readonly onOpenMention: (mention: Mention) => void
}

export interface ComposerEditorOptions {
  readonly document: ComposerDocument | undefined
  readonly attributes: Readonly<Record<string, string>>
  /** Read anew for each event. */
  readonly events: () => ComposerEditorEvents
}

/** Longer texts are folded when they are pasted. */
const LONG_TEXT = { characters: 1500, lines: 15 }

const MAX_SIDE_LENGTH = 1000

/** The editor in which a message is written. */
export class ComposerEditor {
  readonly #view: EditorView
  readonly #events: () => ComposerEditorEvents
  #trigger: MentionTrigger | undefined
  /** Under which name somebody has spoken last. */
  #spoken: string | undefined
  /** Pasted paths that are being looked for, where they stand now. */
  readonly #pasted = new Set<{ -readonly [K in keyof PastedText]: PastedText[K] }>()

  constructor(place: HTMLElement, { document, attributes, events }: ComposerEditorOptions) {
    this.#events = events
    const doc = fromStored(document)
    this.#view = new EditorView(place, {
      state: EditorState.create({ doc, selection: Selection.atEnd(doc), plugins: [history(), markCommand()] }),
      attributes: { ...attributes },
      dispatchTransaction: (transaction) => {
        const before = this.#view.state
        const state = before.apply(transaction)
        this.#view.updateState(state)
        this.#followPasted(transaction.mapping)
        if (!state.doc.eq(before.doc)) events().onChange(toStored(state.doc))
        this.#reportTrigger()
      },
      handleKeyDown: (_, event) => this.#handleKey(event),
      handleDOMEvents: {
        // The editor would swallow the key, which the page has a use for.
        keydown: (view, event) => {
          if (event.key !== 'Escape' || event.isComposing || view.composing) return false
          if (this.#handleKey(event)) event.preventDefault()
          return true
        },
        // What the input method has written came while a mention could not be told from half a word.
        compositionend: () => queueMicrotask(() => this.#reportTrigger()),
      },
      handleTextInput: (view, _, __, text, insert) => {
        // During a composition the input method owns the text.
        if (view.composing || !/[\s、]$/.test(text)) return false
        view.dispatch(insert())
        convertMarkerToList(view.state, view.dispatch)
        return true
      },
      handlePaste: (_, { clipboardData }) => clipboardData !== null && this.#takeText(clipboardData),
      handleDrop: (_, event, __, isMoved) => !isMoved && this.#takeDrop(event),
      handleClickOn: (view, _, node, position) => {
        if (node.type === schema.nodes.mentionChip) events().onOpenMention(node.attrs as Mention)
        return (
          node.type === schema.nodes.mentionChip ||
          (node.type === schema.nodes.pastedTextChip && expandPastedText(position)(view.state, view.dispatch))
        )
      },
      clipboardTextSerializer: ({ content }) => {
        const first = content.firstChild
        return first?.isBlock ? projectCopiedText(documentText(schema.nodes.doc.create(null, content))) : ''
      },
    })
  }

  readonly focus = (): void => this.#view.focus()
  readonly hasFocus = (): boolean => this.#view.hasFocus()

  readonly destroy = (): void => this.#view.destroy()

  get isEmpty(): boolean {
    return isEmptyDocument(this.#view.state.doc)
  }

  get text(): string {
    return documentText(this.#view.state.doc).text
  }

  /** The text on both sides of what is marked. */
  get surroundings(): { readonly before: string; readonly after: string } {
    const { doc, selection } = this.#view.state
    return {
      before: doc.textBetween(0, selection.from, '\n').slice(-MAX_SIDE_LENGTH),
      after: doc.textBetween(selection.to, doc.content.size, '\n').slice(0, MAX_SIDE_LENGTH),
    }
  }

  /** The caret can go no further up, or down. */
  readonly isAtEdge = (direction: 'up' | 'down'): boolean => {
    const { doc, selection } = this.#view.state
    const block = selection.$head.index(0)
    return block === (direction === 'up' ? 0 : doc.childCount - 1) && this.#view.endOfTextblock(direction)
  }

  /** What assistive technology is told about the text. */
  readonly setAttributes = (attributes: Readonly<Record<string, string>>): void => {
    if (!this.#view.isDestroyed) this.#view.setProps({ attributes: { ...attributes } })
  }

  /** As if the user had done it: undoing gives back what stood there. */
  readonly replace = (document: ComposerDocument | undefined): void => {
    const { state } = this.#view
    const tr = closeHistory(state.tr).replaceWith(0, state.doc.content.size, fromStored(document).content)
    this.#view.dispatch(tr.setSelection(Selection.atEnd(tr.doc)).scrollIntoView())
  }

  readonly undo = (): void => void this.#run(undo)

  /**
   * Writes what somebody says; all changes under one name are one step for who undoes them. False while an input method has
   * the text.
   */
  readonly speak = (name: string, change: (state: EditorState) => Transaction): boolean => {
    if (this.#view.composing) return false
    const tr = change(this.#view.state).setMeta('composition', name)
    if (tr.docChanged) this.#view.dispatch(this.#spoken === name ? tr : closeHistory(tr))
    this.#spoken = name
    return true
  }

  /** For what was typed while the text had no focus. */
  readonly write = (text: string): void => {
    this.#view.dispatch(this.#view.state.tr.insertText(text).scrollIntoView())
    this.focus()
  }

  /** For what was pasted while the text had no focus. */
  readonly paste = (data: DataTransfer): void => {
    this.focus()
    if (!this.#takeText(data)) this.#view.pasteHTML(data.getData('text/html'))
  }

  /** Replaces everything, unless it is what stands there. It is no change of the user's, so nothing is reported. */
  readonly setDocument = (document: ComposerDocument | undefined): void => {
    const { state } = this.#view
    const doc = fromStored(document)
    if (doc.eq(state.doc)) return
    const tr = state.tr.replaceWith(0, state.doc.content.size, doc.content)
    this.#view.updateState(state.apply(tr.setSelection(Selection.atEnd(tr.doc)).scrollIntoView()))
    this.#reportTrigger()
  }

  /** Puts a chip in place of the typed mention, or at the caret. */
  readonly insertMention = (mention: Mention): void => {
    const { from, to } = this.#trigger ?? this.#view.state.selection
    this.#run(insertChip(schema.nodes.mentionChip.create({ ...mention }), from, to))
    this.focus()
  }

  /** Puts a mention where the caret stands. Whatever was written or marked there stays. */
  readonly addMention = (mention: Mention): void => {
    this.#run(insertChip(schema.nodes.mentionChip.create({ ...mention }), this.#view.state.selection.to))
    this.focus()
  }

  /** Takes the caret to a place of the window, when that lies in the text. */
  readonly placeCaret = ({ x, y }: { readonly x: number; readonly y: number }): void => {
    const { state } = this.#view
    const found = this.#view.dom.contains(document.elementFromPoint(x, y))
      ? this.#view.posAtCoords({ left: x, top: y })
      : null
    if (found) this.#view.dispatch(state.tr.setSelection(Selection.near(state.doc.resolve(found.pos))))
  }

  /** Puts the name of a command in place of what was typed of it. */
  readonly insertCommand = (name: string): void => {
    this.#run(completeCommand(name))
    this.focus()
  }

  /** A message that begins with one of these shows it. */
  readonly setKnownCommands = (commands: readonly KnownCommand[]): void => void this.#run(setKnownCommands(commands))

  readonly insertQuote = (text: string): void => {
    const { from, to } = this.#view.state.selection
    this.#run(insertChip(schema.nodes.quoteChip.create({ text }), from, to))
    this.focus()
  }

  #run(command: Command): boolean {
    return command(this.#view.state, this.#view.dispatch, this.#view)
  }

  /** Only what was copied here keeps its form; anything else comes as the text that it is. */
  #takeText(data: DataTransfer): boolean {
    if (data.files.length) {
      this.#events().onFiles([...data.files])
      return true
    }
    // Undoing takes back what was pasted, and leaves what was typed just before.
    this.#view.dispatch(closeHistory(this.#view.state.tr))
    const text = data.getData('text/plain')
    if (!text || data.getData('text/html').includes('data-pm-slice')) return false
    const { from } = this.#view.state.selection
    this.#view.dispatch(this.#view.state.tr.replaceSelection(this.#pastedSlice(text)).scrollIntoView())
    void this.#chipPath(text, from)
    return true
  }

  /** A text that comes from elsewhere stands where it was dropped, as it would if it were pasted there. */
  #takeDrop(event: DragEvent): boolean {
    const { clientX: x, clientY: y, dataTransfer } = event
    // Files go with the message, wherever they are dropped.
    if (!dataTransfer || dataTransfer.types.includes('Files')) return true
    this.placeCaret({ x, y })
    this.focus()
    return this.#takeText(dataTransfer)
  }

  async #chipPath(text: string, from: number): Promise<void> {
    const finding = this.#events().findPastedPath(text)
    if (!finding) return
    const pasted = { from, to: from + text.length, text }
    this.#pasted.add(pasted)
    const mention = await finding
    this.#pasted.delete(pasted)
    if (mention && !this.#view.isDestroyed)
      this.#run(chipPastedText(schema.nodes.mentionChip.create({ ...mention }), pasted))
  }

  #followPasted(mapping: Mappable): void {
    for (const pasted of this.#pasted) {
      pasted.from = mapping.map(pasted.from, 1)
      pasted.to = mapping.map(pasted.to, -1)
    }
  }

  #handleKey(event: KeyboardEvent): boolean {
    // Some input methods end a composition before they tell the key that ended it.
    if (event.isComposing || event.keyCode === 229 || this.#view.composing) return false
    if (this.#trigger && !event.shiftKey && this.#events().onMenuKey(event.key)) return true
    if (event.key === 'Enter' && !event.shiftKey && !event.altKey) {
      this.#events().onSubmit(event.ctrlKey || event.metaKey)
      return true
    }
    const isPlain = !event.shiftKey && !event.altKey && !event.ctrlKey && !event.metaKey
    if (isPlain && this.#events().onHistoryKey(event.key)) return true
    return editingKeys(this.#view, event)
  }

  #reportTrigger(): void {
    const { composing, state } = this.#view
    const trigger = composing ? undefined : (mentionTrigger(state) ?? commandTrigger(state))
    if (trigger?.from === this.#trigger?.from && trigger?.to === this.#trigger?.to) return
    this.#trigger = trigger
    this.#events().onTrigger(trigger)
  }

  #pastedSlice(text: string): Slice {
    const isLong = text.length > LONG_TEXT.characters || text.split('\n').length > LONG_TEXT.lines
    const chip = (): Node => schema.nodes.pastedTextChip.create({ text, display: this.#events().labelPastedText(text) })
    const blocks = isLong
      ? [schema.nodes.paragraph.create(null, chip())]
      : linkedParagraphsOf(text, this.#events().nameSession)
    return Slice.maxOpen(schema.nodes.doc.create(null, blocks).content)
  }
}

const editingKeys = keydownHandler({
  ...baseKeymap,
  'Shift-Enter': newLine,
  'Alt-Enter': newLine,
  Backspace: (state, dispatch, view) =>
    deletePluginCommand(state, dispatch) ||
    deleteBackwards(state, dispatch, view) ||
    (baseKeymap.Backspace?.(state, dispatch, view) ?? false),
  'Mod-z': undo,
  'Mod-y': redo,
  'Shift-Mod-z': redo,
})
