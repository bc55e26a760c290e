import { setTimeout as wait } from 'node:timers/promises'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { CDPSession, Frame, Page } from 'playwright-core'

const WORLD = 'marnu'
/** A frame that is busy for longer keeps nobody waiting. */
const ANSWER_MS = 1000

export interface PageScriptSources {
  /** Runs beside the page's scripts, which can't see it. */
  readonly beside: string
  /** Runs among them. */
  readonly among: string
}

type Word = Readonly<Record<string, unknown>>
/** One document of the page: frames have their own. */
export interface ScriptPlace {
  readonly devtools: CDPSession
  readonly contextId: number
  readonly isMain: boolean
  /** From the corner of the page to that of the frame, as far as a click has told it. */
  offset: { readonly x: number; readonly y: number }
}

export interface PageScripts {
  /** Calls one of the script's functions, by default in the document that has the keys. */
  call(name: string, args?: readonly unknown[], where?: 'focused' | 'main' | ScriptPlace): Promise<unknown>
  /** Whether a thing of this kind gets the keys. Undefined where the document that has them doesn't say. */
  isFocusOn(selector: string): Promise<boolean | undefined>
  ready: Promise<void>
}

/** The app's own scripts in a foreign page and its frames. */
export function createPageScripts(
  page: Page,
  main: CDPSession,
  sources: PageScriptSources,
  onWord: (word: Word, place: ScriptPlace) => void,
): PageScripts {
  const places = new Set<ScriptPlace>()
  const frames = new WeakMap<Frame, CDPSession>()

  async function install(devtools: CDPSession, isMain: boolean): Promise<void> {
    const placeOf = (contextId: number) =>
      [...places].find((place) => place.devtools === devtools && place.contextId === contextId)
    let mainFrameId = ''
    devtools.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD) return
      const isTop = isMain && (context.auxData as { frameId?: string } | undefined)?.frameId === mainFrameId
      places.add({ devtools, contextId: context.id, isMain: isTop, offset: { x: 0, y: 0 } })
    })
    devtools.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      const place = placeOf(executionContextId)
      if (place) places.delete(place)
    })
    devtools.on('Runtime.executionContextsCleared', () => {
      for (const place of places) if (place.devtools === devtools) places.delete(place)
    })
    devtools.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const word = /^(tell|ask)Marnu$/.test(name) ? parseJsonRecord(payload) : undefined
      const place = placeOf(executionContextId) ?? { devtools, contextId: 0, isMain, offset: { x: 0, y: 0 } }
      if (word) onWord(word, place)
    })
    const { frameTree } = await devtools.send('Page.getFrameTree')
    mainFrameId = frameTree.frame.id
    await Promise.all([
      devtools.send('Page.enable'),
      devtools.send('Runtime.enable'),
      devtools.send('Runtime.addBinding', { name: 'tellMarnu', executionContextName: WORLD }),
      devtools.send('Runtime.addBinding', { name: 'askMarnu' }),
      devtools.send('Page.addScriptToEvaluateOnNewDocument', {
        source: sources.beside,
        worldName: WORLD,
        runImmediately: true,
      }),
      devtools.send('Page.addScriptToEvaluateOnNewDocument', { source: sources.among, runImmediately: true }),
    ])
  }

  /** A frame of another site has a process of its own, and so needs scripts of its own. */
  async function follow(frame: Frame): Promise<void> {
    const known = frames.get(frame)
    const isAlive = await known?.send('Runtime.evaluate', { expression: '0' }).then(
      () => true,
      () => false,
    )
    if (isAlive) return
    const devtools = await page.context().newCDPSession(frame)
    frames.set(frame, devtools)
    await install(devtools, false)
  }
  page.on('framenavigated', (frame) => {
    if (frame !== page.mainFrame()) follow(frame).catch(() => {}) // it belongs to the page's own process
  })

  const evaluate = async ({ devtools, contextId }: ScriptPlace, expression: string, userGesture = false) => {
    const options = { expression, contextId, returnByValue: true, awaitPromise: true, userGesture }
    const { result, exceptionDetails } = await devtools.send('Runtime.evaluate', options)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as unknown
  }
  /** Of the document that has the keys. The others needn't answer. */
  async function ofFocused<T>(expression: string, choose: (place: ScriptPlace, value: unknown) => T): Promise<T> {
    const asked = [...places].map(async (place) => {
      const [hasKeys, value] = (await evaluate(place, `[marnuPage.hasFocus(), ${expression}]`)) as readonly unknown[]
      if (hasKeys !== true) throw new Error('the keys go elsewhere')
      return choose(place, value)
    })
    const late = wait(ANSWER_MS, undefined, { ref: false }).then(() => Promise.reject(new Error('it is busy')))
    return Promise.race([Promise.any(asked), late])
  }
  const focused = () => ofFocused('0', (place) => place).catch(() => [...places].find(({ isMain }) => isMain))

  return {
    ready: install(main, true),
    isFocusOn: (selector) =>
      ofFocused(`marnuPage.isFocusOn(${JSON.stringify(selector)})`, (_, isOn) => isOn === true).catch(() => undefined),
    async call(name, args = [], where = 'focused') {
      const place =
        where === 'focused' ? await focused() : where === 'main' ? [...places].find((one) => one.isMain) : where
      if (!place) return undefined
      const said = args.map((one) => JSON.stringify(one)).join(',')
      const answer = await evaluate(place, `marnuPage.${name}(${said})`, true)
      return name === 'caret' && answer ? moved(answer as { x: number; y: number }, place.offset) : answer
    },
  }
}

export const moved = <T extends { readonly x: number; readonly y: number }>(
  thing: T,
  by: { readonly x: number; readonly y: number },
): T => ({ ...thing, x: thing.x + by.x, y: thing.y + by.y })
