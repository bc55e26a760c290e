import { createPageEngine } from '../main/browser/engine'
import type { EngineReply, EngineRequest } from '../main/browser/engine/protocol'
import { PageRefusal } from '../main/browser/engine/refusal'
import { serveManagedBrowser } from '../main/browser/managed/serveBrowser'
import { errorText } from '../main/foundation/errorCode'

const [program = '', profileDir = '', texts = '', artifactsDir = ''] = process.argv.slice(2)
const tell = (message: unknown) => void process.send?.(message)
// Without a program the host orders the browser with its own window.
const managed = !program && serveManagedBrowser(tell)
const engine = createPageEngine({ program, profileDir, texts: JSON.parse(texts), artifactsDir, tell, ...managed })

process.on('message', async ({ id, call, input }: EngineRequest) => {
  if (!call) return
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
process.on('exit', engine.dispose)
// The browser ends with its pipe, and so with this process.
process.on('disconnect', () => process.exit())
