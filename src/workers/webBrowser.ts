/*
 * Runs a page engine in its own process and drives it by messages. The start options come as JSON
 * in the first argument; each request names an engine method, and its value or error goes back
 * under the request's id.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { createPageEngine } from '../main/browser/engine'
import type { EngineReply, EngineRequest } from '../main/browser/engine/protocol'
import { PageRefusal } from '../main/browser/engine/refusal'
import type { EngineStart } from '../main/browser/engineProcess'
import { serveManagedBrowser } from '../main/browser/managed/serveBrowser'
import { errorText } from '../main/foundation/errorCode'

const END_MS = 3000
const { scriptsDir, ...start } = JSON.parse(process.argv[2] ?? '') as EngineStart
const scriptOf = (name: string) => readFileSync(path.join(scriptsDir, `${name}.js`), 'utf8')
// What has a window of its own is seen there.
const scripts = start.program
  ? { beside: scriptOf('webPage'), among: scriptOf('webPageApis') }
  : { beside: '', among: '' }
const tell = (message: unknown) => void process.send?.(message)
// Without a program the host orders the browser with its own window.
const managed = !start.program && serveManagedBrowser(tell)
/**
 * `managed` is spread last, so its members win over those before it; with a program it is false
 * and adds nothing.
 */
const engine = createPageEngine({ ...start, scripts, tell, ...managed })

process.on('message', async ({ id, call, input }: EngineRequest) => {
  if (!call) return
  // Calling the engine inside the chain turns even a synchronous throw into a reply with ok false,
  // so the asker isn't left waiting.
  const reply: EngineReply = await Promise.resolve()
    .then(() => engine[call](input as never))
    .then(
      (value) => ({ id, ok: true as const, value }),
      (error) => {
        const about = error instanceof PageRefusal ? { about: error.about } : {}
        return { id, ok: false as const, message: errorText(error), ...about }
      },
    )
  tell(reply)
})
// Runs on every process.exit() below, too. Exit handlers get no further turn of the event loop, so
// only synchronous work counts here.
process.on('exit', engine.dispose)
// The browser ends with its pipe, and so with this process.
process.on('disconnect', () => process.exit())
process.on('SIGTERM', () => {
  // Whichever comes first ends the process: the engine has ended, well or not, or 3000 ms have
  // passed.
  setTimeout(() => process.exit(), END_MS)
  void engine.end().finally(() => process.exit())
})
