/*
 * Carries out requested deeds, such as clicks, typing or scripts, on the page of a tab. A request
 * enters under the tab's dialog guard, is split into single deeds if it is a batch, and each deed
 * is looked up by its kind in one table. Table entries reach page elements through the `on` they
 * are given, which finds the element and rewords its errors. The guard's signal goes along with
 * each deed, so a dialog that opens can end the work and become the answer.
 */
import { textOf } from '@marnu/maker-shared/records'
import type { Locator } from 'playwright-core'
import { type ActAnswer, answerDialog, leadsNowhere, runDeeds } from './deeds'
import { putFiles } from './files'
import { bounded, isNumber, numberOf } from './numbers'
import type { ActRequest } from './protocol'
import { PageRefusal, refuse } from './refusal'
import { refuseWhileSecret, runScript } from './scripts'
import type { Tab } from './tab'
import { findTarget, translateLocatorError, withoutLog } from './targets'
import { waitForCondition } from './waits'

const ACT_MS = 8000
const MAX_ACT_MS = 60_000
const SCROLL_MS = 20_000
/** Between pressing and letting go. */
const MAX_DELAY_MS = 5000
/** As a person types. */
const LETTER_MS = 75

/** They copy or cut what is marked, as each system has them. */
const COPYING_KEYS =
  /^(?=.*\b(?:Control|Meta))(?:.*\+)?(?:(?:Key)?[CX]|Insert|Numpad0)$|^(?=.*\bShift)(?:.*\+)?(?:Delete|NumpadDecimal)$/i

interface Act {
  readonly tab: Tab
  readonly request: ActRequest
  readonly signal: AbortSignal
  /** Does something with the thing that the request names, or with another one that it names. */
  on<T>(deed: (element: Locator, how: How) => Promise<T>, address?: Address): Promise<T>
}
type Address = Readonly<Record<'query' | 'selector' | 'ref' | 'frame', unknown>>
interface How {
  readonly timeout: number
  readonly signal: AbortSignal
}

const actTime = ({ timeoutMs }: ActRequest, otherwise = ACT_MS) => bounded(timeoutMs, 500, MAX_ACT_MS, otherwise)

/** Each kind of deed. A new one stands here and in the text of the agents' tool. */
const ACTS: Readonly<Record<string, (act: Act) => Promise<unknown>>> = {
  async click({ on, request }) {
    const press = pressOf(request)
    // Taken off the element, the method would lose its `this`, so `call` gives it back.
    await on((element, how) =>
      (request.doubleClick === true ? element.dblclick : element.click).call(element, { ...press, ...how }),
    )
  },
  async clickCoords({ tab, request }) {
    const [x, y] = [numberOf(request.x, 'x'), numberOf(request.y, 'y')]
    if (x === undefined || y === undefined) throw refuse('x and y are required')
    // A longer delay is cut and not refused: 8000 becomes 5000. It stands after the spread below,
    // so it replaces the one from pressOf.
    const delay = Math.min(numberOf(request.delayMs, 'clickCoords delayMs', [0, Infinity]) ?? 0, MAX_DELAY_MS)
    await tab.page.mouse.click(x, y, { ...pressOf(request), delay, clickCount: request.doubleClick === true ? 2 : 1 })
  },
  hover: ({ on }) => on((element, how) => element.hover(how)),
  async drag({ on, tab, request }) {
    const [startRef, startSelector] = [textOf(request.startRef), textOf(request.startSelector)]
    const [endRef, endSelector] = [textOf(request.endRef), textOf(request.endSelector)]
    const thing = (ref: string | undefined, selector: string | undefined): Address => {
      // A ref wins over a selector, and the query of the request is left out, so that neither end
      // is looked up by it.
      return { ref, selector: ref ? undefined : selector, query: undefined, frame: request.frame }
    }
    const { element: goal, label } = findTarget(tab, 'drag', thing(endRef, endSelector))
    await tab.secrets.beforeMoving()
    // `on` knows only the label of the start, so errors of the drag itself are worded here with
    // both ends.
    const whole = `${startRef ?? startSelector} -> ${label}`
    await on(
      (element, how) =>
        element.dragTo(goal, how).catch((error) => {
          throw translateLocatorError(error, whole)
        }),
      thing(startRef, startSelector),
    )
  },
  async select({ on, request }) {
    const values = Array.isArray(request.values) ? request.values.filter((one) => typeof one === 'string') : []
    if (!values.length) throw refuse('values are required')
    await on((element, how) => element.selectOption(values, how))
  },
  // Control+C, ControlOrMeta+KeyX and Shift+Delete count as copying and are checked before the key
  // goes out; Control+V and a plain C do not.
  async press({ tab, on, request }) {
    const key = textOf(request.key)
    if (!key) throw refuse('key is required')
    // From the clipboard it could go anywhere.
    if (COPYING_KEYS.test(key)) await refuseWhileSecret(tab)
    const delay = bounded(request.delayMs, 0, MAX_DELAY_MS, 0)
    // With no element named, the key goes to whatever has the focus, without the timeout and
    // signal of `on`.
    if (request.ref || request.selector || request.query)
      await on((element, how) => element.press(key, { delay, ...how }))
    else await tab.page.keyboard.press(key, { delay })
  },
  async type({ tab, on, request }) {
    // Anything but a string counts as empty, and `fill` with an empty text clears the field.
    const text = typeof request.text === 'string' ? request.text : ''
    if (text) tab.secrets.noteOfAgent(text)
    await on(async (element, how) => {
      if (request.slowly === true) {
        await element.click(how)
        // Typing takes 75 ms a letter, so the limit grows by twice that: 200 letters need 15 s and
        // get 30 s on top of the usual time.
        const timeout = how.timeout + text.length * LETTER_MS * 2
        await element.pressSequentially(text, { delay: LETTER_MS, timeout, signal: how.signal })
      } else await element.fill(text, how)
      if (request.submit === true) await element.press('Enter', how)
    })
  },
  // The timeout after the spread replaces the one in `how`, since scrolling has a longer default.
  scrollIntoView: ({ on, request }) =>
    on((element, how) => element.scrollIntoViewIfNeeded({ ...how, timeout: actTime(request, SCROLL_MS) })),
  upload: ({ tab, on, request }) =>
    on((element, how) => putFiles(tab, element, textsIn(request.paths, 'paths are required'), how)),
  async evaluate({ tab, request, on }) {
    const fn = textOf(request.fn)
    if (!fn) throw refuse('fn is required')
    if (!request.ref && !request.selector && !request.query) return runScript(tab, fn, request.timeoutMs)
    return on((element) => runScript(tab, fn, request.timeoutMs, element))
  },
  wait: ({ tab, request, signal }) => waitForCondition(tab, request, signal),
}

/**
 * A batch has no entry of its own, as runDeeds takes it apart; it is named here for the refusal of
 * unknown kinds.
 */
const ACT_KINDS: readonly string[] = [...Object.keys(ACTS), 'batch']

export const runAct = (tab: Tab, request: ActRequest): Promise<ActAnswer> =>
  tab.dialogs.guard((signal) => runDeeds(request, (one) => runOne(tab, one, signal), signal)).catch(answerDialog)

async function runOne(tab: Tab, request: ActRequest, signal: AbortSignal): Promise<unknown> {
  const { kind } = request
  // Only own keys count, so a kind such as "toString" is refused and does not reach an inherited
  // method.
  const act = Object.hasOwn(ACTS, kind) ? ACTS[kind] : undefined
  if (!act) throw refuse(`unknown act kind: ${kind}; known are ${ACT_KINDS.join(', ')}`)
  const on: Act['on'] = async (deed, address = request as unknown as Address) => {
    const { element, label } = findTarget(tab, kind, address)
    // A PageRefusal passes unchanged; other errors are reworded with the element's label.
    return deed(element, { timeout: actTime(request), signal }).catch((error) => {
      throw error instanceof PageRefusal ? error : translateLocatorError(error, label)
    })
  }
  const run = () => act({ tab, request, signal, on }).catch((error) => Promise.reject(withoutLog(error)))
  // Deeds that can open another page run under the tab's navigations; a hover, for example, runs
  // directly.
  return leadsNowhere(request) ? run() : tab.navigations.follow(run)
}

const BUTTONS = ['left', 'right', 'middle'] as const

function pressOf({ button, modifiers, delayMs }: ActRequest) {
  const known = BUTTONS.find((one) => one === button)
  const delay = isNumber(delayMs) && delayMs > 0 ? Math.min(delayMs, MAX_DELAY_MS) : 0
  return { ...(known && { button: known }), modifiers: modifiersOf(modifiers), delay }
}

const MODIFIERS = {
  alt: 'Alt',
  control: 'Control',
  ctrl: 'Control',
  meta: 'Meta',
  command: 'Meta',
  cmd: 'Meta',
  controlormeta: 'ControlOrMeta',
  shift: 'Shift',
} as const

/** Unknown ones add nothing. */
export function modifiersOf(list: unknown): (typeof MODIFIERS)[keyof typeof MODIFIERS][] {
  if (!Array.isArray(list)) return []
  const found = list.flatMap((one) => {
    const name = String(one).toLowerCase()
    return Object.hasOwn(MODIFIERS, name) ? [MODIFIERS[name as keyof typeof MODIFIERS]] : []
  })
  // Different names can mean one key: ["Ctrl", "control", "Hyper"] gives ["Control"].
  return [...new Set(found)]
}

function textsIn(value: unknown, missing: string): string[] {
  const texts = Array.isArray(value) ? value.filter((one) => typeof one === 'string') : []
  if (!texts.length) throw refuse(missing)
  return texts
}
