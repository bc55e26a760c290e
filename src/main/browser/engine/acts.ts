import type { Locator, Page } from 'playwright-core'
import type { ActRequest } from './protocol'

const ACT_MS = 10_000

type Act = (target: Target) => Promise<unknown>

interface Target {
  readonly page: Page
  readonly request: ActRequest
  /** The thing that the request names. */
  element(): Locator
  readonly timeout: number
}

const textOf = (value: unknown, missing: string): string => {
  if (typeof value === 'string' && value.trim()) return value
  throw new Error(missing)
}

/** Each kind of deed. A new one stands here and in the text of the agents' tool. */
const ACTS: Readonly<Record<string, Act>> = {
  click: ({ element, timeout, request }) =>
    request.doubleClick ? element().dblclick({ timeout }) : element().click({ timeout }),
  hover: ({ element, timeout }) => element().hover({ timeout }),
  async type({ element, timeout, request }) {
    const text = typeof request.text === 'string' ? request.text : ''
    if (request.slowly) {
      await element().click({ timeout })
      await element().pressSequentially(text, { delay: 75, timeout: timeout + text.length * 100 })
    } else await element().fill(text, { timeout })
    if (request.submit) await element().press('Enter', { timeout })
  },
  press: ({ page, request }) => page.keyboard.press(textOf(request.key, 'key is required')),
  async select({ element, timeout, request }) {
    const values = Array.isArray(request.values) ? request.values.filter((one) => typeof one === 'string') : []
    if (!values.length) throw new Error('values are required')
    await element().selectOption(values, { timeout })
  },
}

export const ACT_KINDS: readonly string[] = Object.keys(ACTS)

export async function actOnPage(page: Page, request: ActRequest): Promise<{ readonly result?: unknown }> {
  const { kind, ref, selector, timeoutMs = ACT_MS } = request
  const act = Object.hasOwn(ACTS, kind) ? ACTS[kind] : undefined
  if (!act) throw new Error(`unknown act kind: ${kind}; known are ${ACT_KINDS.join(', ')}`)
  const element = () => {
    if (selector) return page.locator(selector).first()
    if (ref) return page.getByRef(ref)
    throw new Error(`${kind} requires ref or selector`)
  }
  const result = await act({ page, request, element, timeout: timeoutMs })
  return result === undefined ? {} : { result }
}
