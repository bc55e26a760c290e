/*
 * Runs the whole way from a correction to the dictionary with a model that is a plain function.
 * The helper records what the model was asked and what the dictionary was given, so a test can
 * tell a correction that was never sent from an answer that was thrown away.
 */
import { DEFAULT_VOICE_PREFERENCES, type VoicePreferences } from '@marnu/maker-shared/voice/preferences'
import { expect, test } from 'vitest'
import type { RequestText } from '../../providers'
import type { DictionaryLearningAction } from '../types'
import { createDictionaryLearning } from '.'

const entry = { action: 'add_entry', term: 'Marnu', aliases: ['marlow'], confidence: 'high' }

/**
 * The answer 'off' is special: it turns the switch off during the request and then gives a valid
 * entry, so only the second look at the preferences can stop it.
 */
function learner(answer: string, preferences: Partial<VoicePreferences> = {}) {
  const current = { ...DEFAULT_VOICE_PREFERENCES, ...preferences }
  const asked: Record<string, unknown>[] = []
  const learned: DictionaryLearningAction[] = []
  const requestText: RequestText = async ({ prompt, accepts }) => {
    asked.push(JSON.parse(prompt))
    if (answer === 'off') Object.assign(current, { autoDictionaryEnabled: false })
    const text = answer === 'off' ? JSON.stringify({ actions: [entry] }) : answer
    // An answer that the caller doesn't accept comes back as a failure, as '[1]' does for want of
    // an actions list.
    if (!accepts?.(text)) return { ok: false, reason: 'invalid_answer', attempts: [] }
    return { ok: true, text, providerId: 'p', model: 'm' }
  }
  const learning = createDictionaryLearning({
    requestText,
    preferences: () => current,
    dictionary: {
      terms: () => [],
      aliasHints: () => [],
      learn(actions) {
        learned.push(...actions)
        return actions.map(({ term }) => term)
      },
    },
    readDraft: async () => ({}),
    log: { info: () => {} },
    signal: new AbortController().signal,
  })
  const learn = (said: string, corrected: string) =>
    learning.learn({ draftId: 'draft', heard: said.toLowerCase(), said, corrected })
  return { learn, asked, learned }
}

// Where undefined is expected, no request may go out. The eight replaced words of 'another
// message' exceed the larger of six words and half the text, so they count as a rewrite. Typed
// words that follow a replacement can end up in its "after", hence the pattern for the second
// case.
test.each([
  ['a word that was misheard', 'Please ask marlow about it.', 'Please ask Marnu about it.', ['marlow', 'Marnu']],
  [
    'one among typed words',
    'Ask marlow.',
    'Hello! Ask Marnu.\nHere is the log.',
    ['marlow', expect.stringMatching(/^Marnu/)],
  ],
  ['capital letters', 'I use github a lot.', 'I use GitHub a lot.', ['github', 'GitHub']],
  ['a Chinese name', '请问马路在吗', '请问马鲁在吗', ['路', '鲁']],
  ['nothing', 'Ask marlow.', 'Ask marlow.', undefined],
  ['only a full stop', 'Ask marlow.', 'Ask marlow', undefined],
  ['only typed words', 'Ask marlow.', 'Hello! Ask marlow. Thanks!', undefined],
  ['another message', 'one two three four five six seven eight', 'Let us talk about the weather instead', undefined],
  ['no message', 'Ask marlow.', '', undefined],
])('of %s a model is asked where it can teach something', async (_, said, corrected, expected) => {
  const { learn, asked } = learner('{"actions":[]}')
  expect(await learn(said, corrected)).toEqual([])
  const corrections = expected && [{ before: expected[0], after: expected[1] }]
  expect(asked.map((one) => one.corrections)).toEqual(corrections ? [corrections] : [])
})

// The candidate and the entry share one key, so they merge: the entry is the stronger action and
// gives its spelling 'marnu', while the aliases of both are kept. 'never heard' stood in no text
// and 7 is no string. The other four fall to a term that isn't in the corrected text, low
// confidence, an unknown action and a value that is no object.
test('only terms that the user has written are learned, each once', async () => {
  const actions = [
    { ...entry, action: 'add_candidate', aliases: ['ask marlow', 'never heard'] },
    { ...entry, term: ' marnu ', aliases: ['marlow', 'Marnu', 7] },
    { ...entry, term: 'Evil Corp' },
    { ...entry, confidence: 'low' },
    { ...entry, action: 'forget' },
    'nonsense',
  ]
  const { learn, learned } = learner(`Here you are: ${JSON.stringify({ actions })} Bye!`)
  expect(await learn('Please ask marlow about it.', 'Please ask Marnu about it.')).toEqual(['marnu'])
  expect(learned).toEqual([{ action: 'add_entry', term: 'marnu', aliases: ['ask marlow', 'marlow'] }])
})

// The last column is how many requests go out: a switch that is off beforehand saves the request,
// one turned off meanwhile only discards its answer.
test.each([
  ['an answer without a list', '[1]', {}, 1],
  ['a switch that was turned meanwhile', 'off', {}, 1],
  ['a switch that is off', '{}', { autoDictionaryEnabled: false }, 0],
  ['text that is not tidied', '{}', { refinementEnabled: false }, 0],
])('%s teaches nothing', async (_, answer, preferences, requests) => {
  const { learn, asked, learned } = learner(answer, preferences)
  expect(await learn('Ask marlow.', 'Ask Marnu.')).toEqual([])
  expect([asked.length, learned]).toEqual([requests, []])
})
