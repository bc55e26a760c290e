/*
 * Runs the logging of uncaught errors against a bare EventTarget as window and collects the
 * messages that reach its bridge.
 */
import { expect, test, vi } from 'vitest'

test('the log tells what nobody caught, but not that the browser measures once more', async () => {
  const lines: string[] = []
  const page = Object.assign(new EventTarget(), {
    hostBridge: { logToMain: ({ message }: { message: string }) => void lines.push(message) },
  })
  vi.stubGlobal('window', page)
  // Imported only now, so that the module loads with the stubbed window in place.
  const { logUncaughtErrors } = await import('./log')
  logUncaughtErrors()
  for (const message of ['ResizeObserver loop completed with undelivered notifications.', 'Script error.']) {
    page.dispatchEvent(Object.assign(new Event('error'), { message }))
  }
  expect(lines).toEqual(['Script error.'])
})
