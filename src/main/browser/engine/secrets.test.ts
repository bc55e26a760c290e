/*
 * Checks that PageSecrets expects the worst of a page that never answers: each text counts as
 * secret, and typing is held back while an agent's script may be listening.
 */
import { EventEmitter } from 'node:events'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { PageSecrets } from './secrets'

/** One that is too busy to say anything. */
function silentPage() {
  const never = () => new Promise(() => {})
  const fields = { all: never, count: never, and: () => fields }
  const frame = { url: () => 'http://a.test/', isDetached: () => false, locator: () => fields }
  return Object.assign(new EventEmitter(), { frames: () => [frame], isClosed: () => false }) as unknown as Page
}

test('a page that does not answer counts as one on which somebody has typed a password', async () => {
  const secrets = new PageSecrets(silentPage())
  const [isSecret, place] = await Promise.all([secrets.judgeFieldTexts(), secrets.find()])
  expect([isSecret('hunter2'), place]).toEqual([true, 'unknown'])
  secrets.noteScript()
  const isSilent = async () => undefined
  // Focus is unknown here, so the page counts as having it. Once scripts are trusted, the same
  // call passes and marks the page.
  expect(await secrets.beforeTyping(isSilent)).toBe(false)
  secrets.trustScripts()
  expect(await secrets.beforeTyping(isSilent)).toBe(true)
  expect(secrets.isEntered()).toBe(true)
})
