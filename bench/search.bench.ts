/*
 * Fills a home with 5,000 sessions of 200 messages, hides ten rare words in three messages each,
 * and types a query for each word into the search field. A function inside the page notes the last
 * key and waits for a frame whose hits fit the whole word. The messages are written between two
 * runs of the app, and the second run is the one measured.
 */
import fs from 'node:fs'
import { attachToApp, launchHost, makeHome } from '../e2e/support/host'
import { rewriteMessage, writeSessions } from '../e2e/support/manySessions'
import { median, printFigure } from './support/figure'

// What somebody who types into the search field waits for, among 1,000,000 messages.

const SESSIONS = 5000
const MESSAGES_EACH = 200
const ROUNDS = 10
/** A quick hand. */
const KEY_MS = 80
const home = makeHome()
/**
 * With ten rounds the number has one digit, so no word is the beginning of another. From an
 * eleventh on, heron1 would also match heron10.
 */
const wordOf = (round: number) => `heron${round}`

try {
  const first = await attachToApp(await launchHost(home))
  await first.page.getByRole('searchbox', { name: 'Search sessions' }).waitFor()
  await first.quit()
  writeSessions(home, SESSIONS, MESSAGES_EACH)
  for (let round = 0; round < ROUNDS; round++) {
    // All over the sessions, and each word in few of them.
    for (const place of [1, 3, 5]) {
      // Each round has a tenth of the sessions, and the places lie at one, three and five sixths
      // of it: round 2 gets sessions 1083, 1250 and 1416.
      const session = Math.floor((SESSIONS * (round + place / 6)) / ROUNDS)
      rewriteMessage(home, `s${session}-${place}`, `The parser saw ${wordOf(round)} between the reeds.`)
    }
  }
  const app = await attachToApp(await launchHost(home))
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const { page } = app
    await page.getByRole('searchbox', { name: 'Search sessions' }).fill('')
    await page.getByRole('searchbox', { name: 'Search sessions' }).focus()
    // Not awaited here, since it ends only after the keys below have been typed.
    const time = page.evaluate(async (word) => {
      let lastKey = 0
      let typed = ''
      const note = ({ key }: KeyboardEvent) => {
        lastKey = performance.now()
        typed += key
      }
      // Capturing on the window notes the time before the handlers of the field itself run.
      addEventListener('keydown', note, { capture: true })
      const isThere = () => {
        const hits = [...document.querySelectorAll('[role=option]')].filter((hit) => hit.textContent?.includes('heron'))
        // While the word is half typed, hits for other herons may show. They count as an answer
        // only when the whole word is typed and none of the others is left.
        return typed.endsWith(word) && hits.length > 0 && hits.every((hit) => hit.textContent?.includes(word))
      }
      while (!isThere()) await new Promise(requestAnimationFrame)
      removeEventListener('keydown', note, { capture: true })
      return performance.now() - lastKey
    }, wordOf(round))
    // The first word alone is in most of the messages.
    await page.keyboard.type(`parser ${wordOf(round)}`, { delay: KEY_MS })
    times.push(await time)
  }
  printFigure('first hits among 1,000,000 messages after the last key, ms', median(times), undefined, { atMost: 150 })
  await app.quit()
} finally {
  fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)
