/*
 * Runs both commands through createSessionChoices over a fixed session and compares the change
 * that comes out with the expected one. Changes written to the session and changes planned for the
 * next message land in the same list, so a row needs to name only the values. Its optional fourth
 * entry is what is already planned for the next message.
 */
import { expect, it } from 'vitest'
import { modelCommands } from './modelCommands'
import { createSessionChoices } from './sessionChoices'

const model = (id: string, name: string, efforts: readonly string[] = []) => ({ id, name, efforts })
const provider = (id: string, ...models: readonly object[]) => ({
  id,
  source: 'builtin',
  agents: ['claude-code', 'codex'],
  routing: {},
  connected: true,
  suspended: false,
  models: { 'claude-code': models, codex: [model('gpt-6', 'GPT-6')] },
})

/**
 * Used twice in the row for 'gpt': as what is planned already and as the change expected from it.
 */
const planned = { targetAgentKind: 'codex', model: 'gpt-6', providerId: 'own', effort: null, fastMode: false } as const

// The session begins with Opus at 'high'. Sonnet knows only 'low', so the effort drops along with
// the model, while Opus keeps 'high'. 'claude' fits more than one model and changes nothing, and
// neither does an empty name.
it.each([
  ['model', 'sonnet', { model: 'claude-sonnet-5', providerId: 'own', effort: 'low', fastMode: false }],
  ['model', 'Claude Opus 5', { model: 'claude-opus-5', providerId: 'own', effort: 'high', fastMode: false }],
  ['model', 'claude', undefined],
  ['model', '', undefined],
  ['effort', 'Low', { effort: 'low' }],
  ['effort', 'ultra', undefined],
  ['model', 'hidden', undefined],
  // The next message is Codex's.
  ['model', 'gpt', planned, planned],
  ['model', 'sonnet', undefined, planned],
] as const)('/%s %s changes what the session shows', async (name, args, patch, next = undefined) => {
  const changes: unknown[] = []
  const notices: unknown[] = []
  const session = { agentKind: 'claude-code', model: 'claude-opus-5', providerId: 'own', effort: 'high' }
  const opus = model('claude-opus-5', 'Claude Opus 5', ['low', 'high'])
  const sonnet = model('claude-sonnet-5', 'Claude Sonnet 5', ['low'])
  const hidden = model('claude-hidden', 'Claude Hidden')
  const commands = modelCommands(
    { texts: { t: (key: string) => key } } as never,
    { captureOwner: () => ({ push: (_: unknown, notice: unknown) => notices.push(notice) }) } as never,
    createSessionChoices(
      {
        records: {
          inputRecords: { readCreateOptions: async () => session },
          modelsOnOffer: {
            // Both providers offer Sonnet, and the expected one is 'own', which the session uses
            // already, although 'other' comes first. The entry in `visibility` is why asking for
            // 'hidden' finds no model.
            call: () => ({
              providers: [provider('other', sonnet), provider('own', opus, sonnet, hidden)],
              visibility: { 'claude-code:own:claude-hidden': false },
            }),
          },
          changeSettings: async (_: string, change: unknown) => changes.push(change),
        },
      } as never,
      { findPlanned: () => next, plan: async (_, intent) => changes.push(intent) },
    ),
  )
  const place = { agentKind: 'claude-code', workingDir: '/', sessionId: 's1', clientId: 'c', files: [] } as const
  await commands.find((command) => command.name === name)?.execute({ ...place, args })
  expect(changes).toEqual(patch ? [patch] : [])
  // One notice in each row, so a refusal is told to the user just as a success is.
  expect(notices).toHaveLength(1)
})
