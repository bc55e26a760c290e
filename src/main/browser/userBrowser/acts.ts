/*
 * Carries out the deeds of an agent in the user's own browser by turning each request into tool
 * calls on a page. actOnPage hands the request to runDeeds, which calls back for single deeds;
 * those are looked up by kind and run inside follow unless they lead nowhere. A deed that this
 * browser cannot do is refused with a reason, and what fails on the way goes to answerDialog.
 */
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { type ActAnswer, answerDialog, leadsNowhere, runDeeds } from '../engine/deeds'
import type { ActRequest } from '../engine/protocol'
import { refuse } from '../engine/refusal'
import { asksForValues, pageScript } from '../engine/scripts'
import { waitUntilHolds } from '../engine/waits'
import type { UserPage } from './page'
import { probeExistingSessionLocation } from './pages'

/** The thing that a request names. Only the names of the last look are known here. */
function thing(request: JsonRecord, field = 'ref'): string {
  // This comes before the ref is read, so a request with a query is refused even if it has a ref
  // too.
  if (isRecord(request.query)) throw refuse('当前浏览器后端不支持语义元素查询')
  const ref = textOf(request[field])
  if (!ref) throw refuse(`${request.kind} requires ${field}: the user's own browser finds things by their ref alone`)
  return ref
}

/**
 * Functions as text, because they run in the page. The refs passed along with them arrive there as
 * elements.
 */
const FOCUS = '(element) => element.focus()'
const REVEAL = "(element) => element.scrollIntoView({ block: 'center' })"

type Deed = (page: UserPage, request: JsonRecord) => Promise<unknown>

/** By the words that the other browsers know, too. */
const DEEDS: Readonly<Record<string, Deed>> = {
  click(page, request) {
    const isPlain = (request.button ?? 'left') === 'left' && !(Array.isArray(request.modifiers) && request.modifiers[0])
    if (!isPlain) throw refuse("the user's own browser clicks with the left button alone, and without other keys")
    return page.use('click', { uid: thing(request), dblClick: request.doubleClick === true })
  },
  hover: (page, request) => page.use('hover', { uid: thing(request) }),
  drag: (page, request) => page.use('drag', { from_uid: thing(request, 'startRef'), to_uid: thing(request, 'endRef') }),
  async type(page, request) {
    const [uid, text] = [thing(request), typeof request.text === 'string' ? request.text : '']
    // Noted before the typing starts, so it is there even if the tool call then fails.
    if (text) page.memory.ofAgents.add(text)
    // type_text names no element and goes to whatever has the focus, so that must be set first.
    // fill gets the element by its uid.
    if (request.slowly === true) {
      await page.evaluate(FOCUS, [uid])
      await page.use('type_text', { text })
    } else await page.use('fill', { uid, value: text })
    if (request.submit !== true) return
    // press_key names no element either, and after fill nothing here has set the focus.
    await page.evaluate(FOCUS, [uid])
    await page.use('press_key', { key: 'Enter' })
  },
  select(page, request) {
    // The first two values are enough to decide: ["a"] picks a, while ["a", "b"] is refused rather
    // than cut down to one.
    const [value, another] = Array.isArray(request.values) ? request.values : []
    if (typeof value !== 'string') throw refuse('values are required')
    if (another !== undefined) throw refuse("the user's own browser selects one option at a time")
    return page.use('fill', { uid: thing(request), value })
  },
  async press(page, request) {
    const key = textOf(request.key)
    if (!key) throw refuse('key is required')
    // Without a ref the key goes to whatever has the focus. A query is let in here only so that
    // thing refuses it.
    if (request.ref || request.query) await page.evaluate(FOCUS, [thing(request)])
    await page.use('press_key', { key })
  },
  scrollIntoView: (page, request) => page.evaluate(REVEAL, [thing(request)]),
  upload(page, request) {
    const paths = Array.isArray(request.paths) ? request.paths : []
    if (!paths.length) throw refuse('paths are required')
    return page.use('upload_file', { uid: thing(request), filePaths: paths })
  },
  async evaluate(page, request) {
    const fn = textOf(request.fn)
    if (!fn) throw refuse('fn is required')
    // Must come before the evaluation: if permission is denied by a rejection, the script never
    // reaches the page.
    await page.allowScript()
    const timeoutMs = typeof request.timeoutMs === 'number' ? request.timeoutMs : undefined
    return page.evaluate(String(pageScript(fn)), request.ref ? [thing(request)] : [], timeoutMs)
  },
  async wait(page, request) {
    if (asksForValues(request)) await page.allowScript()
    await waitUntilHolds({
      request,
      address: () => probeExistingSessionLocation(page.call, page.id),
      evaluate: (expression) => page.evaluate(`() => ${expression}`),
      allowScript: () => page.allowScript(),
    })
  },
}

/** One deed, or several one after the other. A box of the page ends them. */
export async function actOnPage(
  page: UserPage,
  request: ActRequest,
  /** Looks where the page is after a deed. */
  follow: <T>(deed: () => Promise<T>) => Promise<T>,
): Promise<ActAnswer> {
  async function runOne(one: ActRequest): Promise<unknown> {
    const { kind } = one
    // Looking at own keys alone keeps inherited names such as "constructor" from passing as deeds.
    const deed = Object.hasOwn(DEEDS, kind) ? DEEDS[kind] : undefined
    if (!deed) throw refuse(`the user's own browser does not know ${kind}; it knows ${Object.keys(DEEDS).join(', ')}`)
    // Being async, it turns a refusal that a deed such as click throws at once into a rejection,
    // so follow deals with promises alone.
    const run = async () => deed(page, one)
    const result = await (leadsNowhere(one) ? run() : follow(run))
    // A script that returns nothing yields null, which sets it apart from deeds that have no
    // result at all.
    return kind === 'evaluate' ? (result ?? null) : undefined
  }
  return runDeeds(request, runOne).catch(answerDialog)
}
