import type { Page } from 'playwright-core'

const WORLD = 'marnu'
const BINDING = 'marnuTouched'

/** Out of the page's sight, and once for each document. */
const SOURCE = `{
  const kinds = ['pointermove', 'pointerdown', 'wheel', 'keydown']
  const options = { capture: true, passive: true }
  const tell = ({ isTrusted }) => {
    if (!isTrusted) return
    ${BINDING}('')
    for (const kind of kinds) removeEventListener(kind, tell, options)
    setTimeout(listen, 5000)
  }
  const listen = () => { for (const kind of kinds) addEventListener(kind, tell, options) }
  listen()
}`

/** Tells when somebody uses mouse or keys on the page: the user, or an agent. */
export async function watchTouches(page: Page, onTouched: () => void): Promise<void> {
  const session = await page.context().newCDPSession(page)
  session.on('Runtime.bindingCalled', ({ name }) => {
    if (name === BINDING) onTouched()
  })
  await session.send('Runtime.enable')
  await session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })
  await session.send('Page.enable')
  await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: SOURCE,
    worldName: WORLD,
    runImmediately: true,
  })
}
