import { chainCommands, deleteSelection, splitBlock } from '@tiptap/pm/commands'
import { closeHistory } from '@tiptap/pm/history'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { liftListItem, splitListItem } from '@tiptap/pm/schema-list'
import { type Command, Selection, TextSelection } from '@tiptap/pm/state'
import { schema } from './composerSchema'
import { paragraphsOf } from './documentText'
import type { LinkedKind } from './linkedMentions'
import { detectListPrefix, listContinuation } from './listPrefix'

const { paragraph, listItem, bulletList, orderedList, hardBreak, pastedTextChip } = schema.nodes

/** Stands for everything that is no text. */
const OBJECT = '\uFFFC'
const textOf = (node: Node, from = 0, to = node.content.size) => node.textBetween(from, to, OBJECT, OBJECT)

/** The place of the caret when nothing is selected. */
function caret({ selection }: { readonly selection: Selection }): ResolvedPos | undefined {
  return selection instanceof TextSelection ? (selection.$cursor ?? undefined) : undefined
}

const isInItem = ($caret: ResolvedPos) => $caret.depth > 1 && $caret.node(-1).type === listItem

/** A list's mark on the last line becomes a list, as soon as there is nothing but the mark. */
export const convertMarkerToList: Command = (state, dispatch) => {
  const $caret = caret(state)
  if ($caret?.depth !== 1 || $caret.index(0) !== state.doc.childCount - 1) return false
  const text = textOf($caret.parent)
  const prefix = detectListPrefix(text)
  if (!prefix || prefix.prefixLength !== text.length || $caret.parentOffset !== text.length) return false
  const { kind, marker, separator } = prefix
  const item = listItem.create(null, paragraph.create())
  const list =
    kind === 'bullet'
      ? bulletList.create({ marker, separator }, item)
      : orderedList.create({ start: prefix.start, marker, separator }, item)
  // Undoing gives the typed mark back.
  const tr = closeHistory(state.tr).replaceWith($caret.before(), $caret.after(), list)
  dispatch?.(tr.setSelection(Selection.atEnd(tr.doc)).scrollIntoView())
  return true
}

const taskPrefix = /^\[[ xX]\](?:[ \t]+|$)/

const newLineInItem: Command = (state, dispatch) => {
  const $caret = caret(state)
  if (!$caret || !isInItem($caret)) return false
  const { parent, parentOffset } = $caret
  const task = taskPrefix.exec(textOf(parent))?.[0]
  if (!parent.content.size) return liftListItem(listItem)(state, dispatch)
  if (task && parentOffset === parent.content.size && !textOf(parent).slice(task.length).trim()) {
    // A task without words ends the tasks; the next new line ends the list.
    dispatch?.(state.tr.delete($caret.start(), $caret.end()))
    return true
  }
  return splitListItem(listItem)(
    state,
    dispatch && ((tr) => dispatch(task && parentOffset >= task.length ? tr.insertText('[ ] ') : tr)),
  )
}

/** The caret's line within a paragraph of several. */
function lineAroundCursor($caret: ResolvedPos) {
  const { parent, parentOffset } = $caret
  let start = 0
  let end = parent.content.size
  parent.forEach((node, offset) => {
    if (node.type !== hardBreak) return
    if (offset < parentOffset) start = offset + 1
    else end = Math.min(end, offset)
  })
  return {
    lineText: textOf(parent, start, parentOffset),
    lineAfter: textOf(parent, parentOffset, end),
    lineStart: $caret.start() + start,
  }
}

/** Lists that stay text, in the middle of a message or pasted, go on by themselves, too. */
const continueListOnEnter: Command = (state, dispatch) => {
  const $caret = caret(state)
  if (!$caret || isInItem($caret)) return false
  const { lineText, lineAfter, lineStart } = lineAroundCursor($caret)
  const next = listContinuation(lineText)
  if (!next) return false
  const isBare = lineText.length === next.prefixLength && !lineAfter
  const tr = isBare
    ? state.tr.delete(lineStart, $caret.pos)
    : state.tr.replaceSelectionWith(hardBreak.create()).insertText(next.nextPrefix)
  dispatch?.(tr.scrollIntoView())
  return true
}

export const newLine: Command = chainCommands(newLineInItem, continueListOnEnter, splitBlock)

const deleteBackwardsInList: Command = (state, dispatch) => {
  const $caret = caret(state)
  if (!$caret || $caret.parentOffset > 0 || $caret.parent.content.size > 0) return false
  if (isInItem($caret)) return liftListItem(listItem)(state, dispatch)
  const before = state.doc.resolve($caret.before()).nodeBefore
  if (before?.type !== bulletList && before?.type !== orderedList) return false
  const tr = state.tr.delete($caret.before(), $caret.after())
  dispatch?.(tr.setSelection(Selection.near(tr.doc.resolve($caret.before()), -1)).scrollIntoView())
  return true
}

const removeEmptyListPrefixOnBackspace: Command = (state, dispatch) => {
  const $caret = caret(state)
  if (!$caret || isInItem($caret)) return false
  const { lineText, lineAfter, lineStart } = lineAroundCursor($caret)
  const list = listContinuation(lineText)
  if (lineAfter || !list || lineText.slice(list.prefixLength).trim()) return false
  dispatch?.(state.tr.delete(lineStart, $caret.pos).scrollIntoView())
  return true
}

export const deleteBackwards: Command = chainCommands(
  deleteSelection,
  deleteBackwardsInList,
  removeEmptyListPrefixOnBackspace,
)

export interface Mention {
  /**
   * "session": a session, or one of its messages. "agent": a subagent that the project has. "browser-tab": a web page that
   * is open. "desktop-window": a window of another program. "plugin": an installed plug-in that is to be used.
   */
  readonly kind: 'file' | 'dir' | 'agent' | LinkedKind
  /** For what lies in no folder its link. */
  readonly path: string
  readonly label: string
}

/** Puts a chip in place of the range, apart from the words beside it. */
export function insertChip(chip: Node, from: number, to = from): Command {
  return (state, dispatch) => {
    const nodes = withRoom(state.doc, chip, from, to)
    const tr = state.tr.replaceWith(from, to, nodes)
    const end = from + nodes.reduce((size, node) => size + node.nodeSize, 0)
    dispatch?.(tr.setSelection(TextSelection.create(tr.doc, end)).scrollIntoView())
    return true
  }
}

/** Puts a chip in place of a text that was pasted a while ago, unless the user has changed it. The caret stays. */
export function chipPastedText(chip: Node, { from, to, text }: PastedText): Command {
  return (state, dispatch) => {
    if (from >= to || to > state.doc.content.size || textOf(state.doc, from, to) !== text) return false
    const tr = state.tr.replaceWith(from, to, withRoom(state.doc, chip, from, to))
    dispatch?.(tr.setMeta('addToHistory', false))
    return true
  }
}

export interface PastedText {
  readonly from: number
  readonly to: number
  readonly text: string
}

/** The chip with blanks where words stand beside it. */
function withRoom(doc: Node, chip: Node, from: number, to: number): Node[] {
  const before = doc.resolve(from).nodeBefore
  const next = doc.resolve(to).nodeAfter
  const isApart = next !== null && (!next.isText || /^\s/.test(next.text ?? ''))
  return [
    ...(before?.isText && /\S$/.test(before.text ?? '') ? [schema.text(' ')] : []),
    chip,
    ...(isApart ? [] : [schema.text(' ')]),
  ]
}

/** Unfolds a pasted text. */
export function expandPastedText(position: number): Command {
  return (state, dispatch) => {
    const chip = state.doc.nodeAt(position)
    if (chip?.type !== pastedTextChip) return false
    const lines = paragraphsOf(chip.attrs.text).flatMap(({ content }, index) => [
      ...(index > 0 ? [hardBreak.create()] : []),
      ...content.content,
    ])
    dispatch?.(state.tr.replaceWith(position, position + chip.nodeSize, lines).scrollIntoView())
    return true
  }
}

export interface MentionTrigger {
  /** Where the at-sign stands. */
  readonly from: number
  readonly to: number
  readonly query: string
  /** It is a slash, and the name of a command follows. */
  readonly isCommand?: boolean
}

/** The word after an at-sign before the caret. Signs inside an address of a mail are none. */
export function mentionTrigger(state: Parameters<Command>[0]): MentionTrigger | undefined {
  const $caret = caret(state)
  if (!$caret) return undefined
  const before = textOf($caret.parent, 0, $caret.parentOffset)
  const [, query] = /(?<![\w.+-])@([^\s@\uFFFC]*)$/.exec(before) ?? []
  return query === undefined ? undefined : { from: $caret.pos - query.length - 1, to: $caret.pos, query }
}
