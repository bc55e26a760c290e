import { isSameCommand } from '@marnu/maker-shared/slashCommands'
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

export interface KnownCommand {
  readonly name: string
  /** It calls one. */
  readonly plugin?: { readonly iconDataUrl?: string }
}

const marks = new PluginKey<readonly KnownCommand[]>('slash commands')

/** Marks the name that the message begins with, once it is known for a command. */
export function markCommand(): Plugin<readonly KnownCommand[]> {
  return new Plugin<readonly KnownCommand[]>({
    key: marks,
    state: {
      init: () => [],
      apply: (transaction, commands) => transaction.getMeta(marks) ?? commands,
    },
    props: {
      decorations(state) {
        const typed = typedCommand(state)
        const known = knownCommand(state, typed)
        if (!known) return null
        return DecorationSet.create(state.doc, [Decoration.inline(1, 1 + typed.length, attributesOf(known))])
      },
    },
  })
}

const knownCommand = (state: EditorState, typed: string) =>
  marks.getState(state)?.find(({ name }) => isSameCommand(name, typed.slice(1)))

const PICTURE = /^data:image\/[\w.+-]+;base64,[\w+/=]+$/

function attributesOf({ plugin }: KnownCommand): Readonly<Record<string, string>> {
  if (!plugin) return { 'data-command': '' }
  const { iconDataUrl = '' } = plugin
  return {
    ...{ 'data-command': '', 'data-plugin': '' },
    ...(PICTURE.test(iconDataUrl) && { style: `--plugin-icon: url("${iconDataUrl}")` }),
  }
}

export function setKnownCommands(commands: readonly KnownCommand[]): Command {
  return (state, dispatch) => {
    dispatch?.(state.tr.setMeta(marks, commands).setMeta('addToHistory', false))
    return true
  }
}

/** Behind the blank that follows it, the command of a plug-in goes as a whole. */
export const deletePluginCommand: Command = (state, dispatch) => {
  const { selection, doc } = state
  const typed = typedCommand(state)
  const end = 1 + typed.length
  if (!selection.empty || selection.from !== end + 1 || !knownCommand(state, typed)?.plugin) return false
  if (!/^\s$/.test(doc.textBetween(end, end + 1))) return false
  dispatch?.(state.tr.delete(1, end + 1).scrollIntoView())
  return true
}
