/*
 * Times a plug-in's tool call in two states and prints a figure for each. Every round opens fresh
 * ghosts, installs an echo plug-in and times its first call, then times an empty page in a newly
 * started hidden browser. The last round also calls the plug-in 300 times once it is awake. Round
 * 0 is a warm-up whose two times are dropped.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { openTestGhosts } from '../src/main/ghosts/testGhosts.testing'
import { browserProgram } from '../src/shell/findBrowser'
import { startHiddenBrowser } from '../src/shell/hiddenBrowser'
import { median, printFigure } from './support/figure'

// What it costs that a plug-in runs in a page of its own, instead of in the host as the app's own tools do.

const ROUNDS = 5
const CALLS = 300
const MAIN = `marnu.onHostMessage(({ callId, args }) => marnu.send({ type: 'tool-result', callId, ok: true, result: args }))`

async function time(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function emptyPage(): Promise<number> {
  const profileDir = fs.mkdtempSync(path.join(os.tmpdir(), 'hidden-page-'))
  const options = { program: () => browserProgram(process.env), profileDir, env: process.env, serverPort: 9, log() {} }
  // Ending the browser lies outside the timed part, so the work hands its end function out through
  // this variable and the shutdown adds nothing to the figure.
  let end = async () => {}
  const took = await time(async () => {
    const browser = await startHiddenBrowser(options)
    end = browser.end
    const { targetId } = await browser.devtools.send('Target.createTarget', { url: 'about:blank' })
    const { sessionId } = await browser.devtools.send('Target.attachToTarget', { targetId, flatten: true })
    // Waiting for a trivial expression shows that the page can run script, so the time covers more
    // than the creation of the target.
    await browser.devtools.send('Runtime.evaluate', { expression: '1' }, sessionId)
  })
  await end()
  fs.rmSync(profileDir, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  return took
}

const [first, bare, awake]: [number[], number[], number[]] = [[], [], []]
for (let round = 0; round <= ROUNDS; round++) {
  const ghosts = await openTestGhosts()
  const { key } = ghosts.install('echo', { 'main.js': MAIN }, { tools: [{ name: 'echo', description: 'Answers.' }] })
  const call = async () => {
    const answer = await ghosts.calls.callGhostTool({ ghostKey: key, tool: 'echo', args: { text: 'x'.repeat(1000) } })
    if (!answer.ok) throw new Error(answer.message)
  }
  const took = await time(call)
  // The test of the round sits in the loop head: rounds 0 to 4 skip the loop, and round 5 runs it
  // 300 times, after the first call has woken the plug-in.
  for (let count = 0; round === ROUNDS && count < CALLS; count++) {
    await wait(10) // agents think in between
    awake.push(await time(call))
  }
  await ghosts.close()
  const tookEmpty = await emptyPage()
  if (round === 0) continue // it brings the browser into memory
  first.push(took)
  bare.push(tookEmpty)
}
printFigure('a call of a plug-in that is awake, instead of a function of the host, ms', median(awake), 0, { above: 3 })
printFigure('the first call of a plug-in instead of an empty hidden page, ms', median(first), median(bare), {
  times: 1.5,
})
process.exit()
