import { PortCalls } from '../main/foundation/lastingThread'
import { openScreen } from '../main/remoteDesktop/x11'
import type { ScreenOrder } from '../main/remoteDesktop/x11/types'

// A process of its own: when the app is killed, it still lets go of the keys and gives the screen its size back.

const [display = '', notesFile = ''] = process.argv.slice(2)
const opened = openScreen(display, notesFile)
opened.catch(() => {}) // whoever asks hears of it

new PortCalls(
  {
    postMessage: (message) => void process.send?.(message),
    on: (event, listener) => process.on(event, listener),
  },
  async ([call, ...input]: ScreenOrder) => {
    const answer = (await opened)[call] as (...input: unknown[]) => unknown
    return answer(...input)
  },
)

/** What can't be undone by then is noted, and the next one does it. */
const END_LIMIT_MS = 2500
let isEnding = false
async function end(): Promise<void> {
  if (isEnding) return
  isEnding = true
  setTimeout(() => process.exit(), END_LIMIT_MS)
  await opened.then((screen) => screen.close()).catch(() => {}) // it never opened
  process.exit()
}
process.on('disconnect', () => void end())
process.on('SIGTERM', () => void end())
process.on('SIGINT', () => void end())
