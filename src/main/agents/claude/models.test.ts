/*
 * Checks which entries of Claude Code's model list are kept, under which id and with which name.
 */
import { expect, test } from 'vitest'
import { readClaudeModels } from './models'

test("Claude Code's names stand for models, each of which is listed once", () => {
  const levels = ['low', 'high', 'ludicrous']
  // "opus" resolves to the id that "default" has already taken, so the first entry and its efforts
  // stay. "opusplan" yields no id: its value doesn't begin with "claude", and its display name has
  // no version.
  const models = readClaudeModels([
    { value: 'default', resolvedModel: 'claude-opus-5-6', displayName: 'Default', supportedEffortLevels: levels },
    { value: 'opus', resolvedModel: 'claude-opus-5-6', displayName: 'Opus' },
    { value: 'sonnet[1m]', resolvedModel: 'claude-sonnet-5-6[1m]', displayName: 'Sonnet', supportsFastMode: true },
    { value: 'haiku', displayName: 'Claude Haiku 4.5' },
    { value: 'claude-opus-4-5-20251101', displayName: 'Old' },
    { value: 'opusplan', displayName: 'Opus Plan Mode' },
  ])
  expect(models).toEqual([
    { id: 'claude-opus-5-6', name: 'Claude Opus 5.6', efforts: ['low', 'high'], supportsFastMode: false },
    { id: 'claude-sonnet-5-6', name: 'Claude Sonnet 5.6', efforts: [], supportsFastMode: true },
    { id: 'claude-haiku-4-5', name: 'Claude Haiku 4.5', efforts: [], supportsFastMode: false },
    { id: 'claude-opus-4-5-20251101', name: 'Claude Opus 4.5', efforts: [], supportsFastMode: false },
  ])
})
