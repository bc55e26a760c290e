import type { Page } from 'playwright-core'

const WORLD = 'marnu'
const BINDING = 'marnuTouched'

/** Out of the page's sight, and once for each document. */
const SOURCE = `{
  const last = {}
  const tell = ({ isTrusted, type }) => {
    const pause = type === 'pointermove' ? 5000 : 500
    if (!isTrusted || performance.now() - (last[type] ?? -pause) < pause) return
    last[type] = performance.now()
    ${BINDING}(type)
  }
  for (const kind of ['pointermove', 'pointerdown', 'wheel', 'keydown']) {
    addEventListener(kind, tell, { capture: true, passive: true })
  }
}`

/** Tells when somebody uses mouse or keys on the page: the user, or an agent. A pointer that only passes is not meant for it. */
export async function watchTouches(page: Page, onTouched: (isMeant: boolean) => void): Promise<void> {
  const session = await page.context().newCDPSession(page)
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === BINDING) onTouched(payload !== 'pointermove')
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
