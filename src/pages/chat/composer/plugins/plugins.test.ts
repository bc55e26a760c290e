/*
 * Follows plug-ins from their manifests to what the agent reads. The shared plug-ins, known
 * commands and options feed the tests: names are given out, a typed command or an at-sign mention
 * is queued and read back, and a command is deleted in the editor's state. One table of commands
 * serves both the queue and the editor, so a change to the plug-ins above reaches several tests.
 */
import type { SlashCommand } from '@marnu/maker-shared/channels'
import type { GhostComposerEntry } from '@marnu/maker-shared/ghosts/views'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, test, vi } from 'vitest'
import { schema } from '../editor/composerSchema'
import { paragraphsOf } from '../editor/documentText'
import { deletePluginCommand, markCommand, setKnownCommands } from '../slashCommands/typedCommand'
import { findPlugins, mentionPlugin } from './pluginMatches'

// Vitest runs this before the static imports, so that window.hostBridge exists by the time a
// module reads it.
vi.hoisted(() => Object.assign(globalThis, { window: { hostBridge: {} } }))
const { callPlugin, withPluginCommands } = await import('./pluginCommands')
const { createQueuedInput, draftOf, messageOf } = await import('../queuedInput')

/**
 * The command is left out altogether when none is given, so 'silent' adds nothing to the commands.
 */
const plugin = (id: string, command?: string): GhostComposerEntry => ({
  ...{ key: `_root__${id}`, isEnabled: true, hasSkill: false, namespace: null },
  manifest: { id, name: `The ${id}`, ...(command && { command }) },
})
/**
 * Takes the word from 'critic' despite the capital letter, which is why that plug-in ends up as
 * 'critic:review'.
 */
const known: readonly SlashCommand[] = [{ name: 'Review', kind: 'agent', source: 'user' }]
const plugins = [plugin('notes', 'notes'), plugin('critic', 'review'), plugin('silent')]
const commands = withPluginCommands(known, plugins)
const options = { agentKind: 'codex', workingDir: '/w', model: 'm', effort: null, permissionMode: 'ask' } as const

const written = (text: string) => {
  const message = messageOf({ text: { type: 'doc', content: [paragraph({ type: 'text', text })] }, attachments: [] })
  if (!message) throw new Error('the draft says something')
  return message
}
const paragraph = (...content: object[]) => ({ type: 'paragraph', content })

test('a command of a plug-in takes no name from anybody', () => {
  expect(commands.map(({ name }) => name)).toEqual(['Review', 'notes', 'critic:review'])
})

test.each([
  ['/notes find it', '[plug-in to use "The notes" (ghost_id: _root__notes)] find it'],
  ['/Critic:review', '[plug-in to use "The critic" (ghost_id: _root__critic)]'],
  ['/review it', '/review it'],
  ['see /notes', 'see /notes'],
])('of %j the agent reads %j', (text, read) => {
  const message = written(text)
  // For '/notes find it' callPlugin adds a reference from 0 to 6, slash included, and that stretch
  // is replaced in what the agent reads. For other text it gives undefined, and spreading that
  // changes nothing.
  const input = createQueuedInput({ ...message, ...callPlugin(message, commands) }, options)
  expect(input.text).toBe(read)
  // The chat keeps the words as typed; only the agent's text is rewritten.
  expect(input.chatMessage.content).toBe(text)
})

test('a plug-in that is named after an at-sign stays named on its way through the queue', () => {
  const [match] = findPlugins(plugins, 'notes')
  const chip = { type: 'mentionChip', attrs: mentionPlugin(plugins[0] as GhostComposerEntry) }
  expect(match).toMatchObject(chip.attrs)
  const text = { type: 'doc' as const, content: [paragraph({ type: 'text', text: 'Ask ' }, chip)] }
  const message = messageOf({ text, attachments: [] })
  if (!message) throw new Error('the draft says something')
  const input = createQueuedInput(message, options)
  expect(input.text).toBe('Ask [plug-in to use "The notes" (ghost_id: _root__notes)]')
  // The draft made from the queued input must hold the chip again, not the text that the agent
  // reads in its place.
  expect(draftOf({ ...input, clientId: 'elsewhere' }).text).toEqual(text)
})

// The bar marks the cursor. Only right behind the command and its space does the key take both
// away; '/review' belongs to the user's own command and stays.
test.each([
  ['/notes |find', 'find'],
  ['/notes| find', undefined],
  ['/notes f|ind', undefined],
  ['/review |it', undefined],
])('the key that deletes backwards, in %j, leaves %j', (text, left) => {
  const doc = schema.nodes.doc.create(null, paragraphsOf(text.replace('|', '')))
  // Position 0 lies before the paragraph, so text begins at 1: in '/notes |find' the bar at index
  // 7 becomes position 8.
  const selection = TextSelection.create(doc, text.indexOf('|') + 1)
  let state = EditorState.create({ doc, selection, plugins: [markCommand()] })
  const dispatch = (tr: typeof state.tr) => {
    state = state.apply(tr)
  }
  // Must come first: dispatch replaces state, and the deletion below then works on one that knows
  // the commands.
  setKnownCommands(commands)(state, dispatch)
  expect(deletePluginCommand(state, dispatch)).toBe(left !== undefined)
  if (left !== undefined) expect(state.doc.textContent).toBe(left)
})
