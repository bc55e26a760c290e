import { type Command, type EditorState, Plugin, PluginKey, TextSelection } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import type { MentionTrigger } from '../editor/composerCommands'

/** The slash and the name that the message begins with; empty when it begins otherwise. */
function typedCommand({ doc: { firstChild } }: EditorState): string {
  if (!firstChild?.isTextblock) return ''
  // What is no text ends a name as a blank does.
  const text = firstChild.textBetween(0, firstChild.content.size, ' ', ' ')
  return /^\/[^\s/]*(?!\S)/.exec(text)?.[0] ?? ''
}

/** The name of a command before the caret. The slashes of a path make it none. */
export function commandTrigger(state: EditorState): MentionTrigger | undefined {
  const { selection } = state
  const { from: caret } = selection
  const end = 1 + typedCommand(state).length
  if (!selection.empty || caret < 2 || caret > end) return undefined
  return { from: 1, to: caret, query: state.doc.textBetween(2, caret), isCommand: true }
}

/** Puts the name in the place of what was typed of it, ready for what is to follow. */
export function completeCommand(name: string): Command {
  return (state, dispatch) => {
    const end = 1 + typedCommand(state).length
    const isFollowed = /^\s/.test(state.doc.textBetween(end, Math.min(end + 1, state.doc.content.size)))
    const tr = state.tr.insertText(isFollowed ? `/${name}` : `/${name} `, 1, end)
    dispatch?.(tr.setSelection(TextSelection.create(tr.doc, name.length + 3)).scrollIntoView())
    return true
  }
}

const marks = new PluginKey<readonly string[]>('slash commands')

/** Marks the name that the message begins with, once it is known for a command. */
export function markCommand(): Plugin<readonly string[]> {
  return new Plugin<readonly string[]>({
    key: marks,
    state: {
      init: () => [],
      apply: (transaction, names) => transaction.getMeta(marks) ?? names,
    },
    props: {
      decorations(state) {
        const typed = typedCommand(state)
        if (!marks.getState(state)?.includes(typed.slice(1).toLowerCase())) return null
        return DecorationSet.create(state.doc, [Decoration.inline(1, 1 + typed.length, { 'data-command': '' })])
      },
    },
  })
}

export function setKnownCommands(names: readonly string[]): Command {
  return (state, dispatch) => {
    const known = names.map((name) => name.toLowerCase())
    dispatch?.(state.tr.setMeta(marks, known).setMeta('addToHistory', false))
    return true
  }
}
