import { setTimeout as wait } from 'node:timers/promises'
import { voiceInputChannels } from '@marnu/maker-shared/channels'
import { DEFAULT_VOICE_PREFERENCES } from '@marnu/maker-shared/voice/preferences'
import { DEFAULT_VOICE_SHORTCUT } from '@marnu/maker-shared/voice/shortcut'
import { expect, test } from 'vitest'
import type { AppWindow, ShellOtherPrograms } from '../../../shell/types'
import { createFakeShell } from '../../foundation/window/fakeShell.testing'
import { createElsewhere } from '.'
import { draggedPlace, openingPlace, savedPlaceOf } from './placement'

const { shortcut, overlay } = voiceInputChannels.voiceInput
/**
 * The work area leaves out a strip of 30 at the top, so places near the upper edge differ from
 * those on the bare screen.
 */
const screen = (x: number, width: number, height: number) => {
  const bounds = { x, y: 0, width, height }
  return { bounds, workArea: { ...bounds, y: 30, height: height - 30 } }
}

/** Window 7 of another program is in front, or one of ours. */
async function desktop({ isOursInFront = false, canShow = true } = {}) {
  const { shell, router, dispose } = createFakeShell()
  const open = () => shell.windows.open({ label: 'main', route: '/' })
  const [main, small] = [await open(), await open()]
  // The fake windows keep what was pushed to them as pairs of channel and payload, which their
  // public type doesn't show.
  const pushed = (window: AppWindow) => (window as unknown as { pushed: [string, unknown][] }).pushed
  const pasted: unknown[] = []
  const copied: string[] = []
  // Does nothing until the module listens for the space key and its listener takes this place.
  let press = (_isDown: boolean) => {}
  const otherPrograms: Omit<ShellOtherPrograms, 'clipboard' | 'display'> = {
    async onKey({ code }, listener) {
      if (code === 'Space') press = listener
      return () => {}
    },
    frontWindow: async () => 7,
    boundsOf: async () => ({ x: 0, y: 0, width: 100, height: 100 }),
    preparePaste() {},
    copy: async (text) => void copied.push(text),
    async paste(text, window) {
      pasted.push([text, window])
      return 'taken'
    },
    screens: async () => [screen(0, 1000, 800)],
    pointer: async () => ({ x: 0, y: 0 }),
    openSmallWindow: async () => ({
      ...{ window: small, scale: async () => 1, moveTo: () => {}, bounds: async () => null },
      hide: async () => {},
      async show() {
        if (!canShow) throw new Error('the window is gone')
      },
    }),
  }
  const elsewhere = createElsewhere({
    ...{ otherPrograms, router, composing: () => undefined, notify: () => {}, openSettings: async () => {} },
    windows: { ...shell.windows, focused: () => (isOursInFront ? main : undefined) },
    place: { read: () => null, write: () => {} },
    settings: {
      read: () => ({
        ...DEFAULT_VOICE_PREFERENCES,
        shortcut: DEFAULT_VOICE_SHORTCUT,
        service: 'openai',
        standIns: [],
        servers: {},
      }),
    },
    log: { info: () => {}, warn: () => {}, error: () => {} },
  })
  const ofSmall = { kind: 'window', window: small } as const
  // The shortcut and the small window are both set up before a test gets to press anything.
  await elsewhere.handlers.shortcut.reach(ofSmall)
  elsewhere.handlers.overlay.ready(ofSmall)
  const told = (window: AppWindow, { name }: { readonly name: string }) =>
    pushed(window).flatMap(([channel, payload]) => (channel === name ? [payload] : []))
  return {
    ...{ elsewhere, main, told, pasted, copied, ofSmall },
    // Looks up the listener at each press, so one that is registered later is used too.
    press: (isDown: boolean) => press(isDown),
    commands: () => told(small, overlay.onCommand).map((command) => (command as { type: string }).type),
    end() {
      elsewhere.dispose()
      dispose()
    },
  }
}

test('what is ended while our own window is still asked ends as soon as it has begun', async () => {
  const { elsewhere, press, main, told, commands, end } = await desktop({ isOursInFront: true })
  // Two quick presses, both over before our own window could answer.
  for (const isDown of [true, false, true, false]) press(isDown)
  await wait(10)
  // Our window is asked once, and the small one has heard nothing while that answer is pending.
  expect([told(main, shortcut.onTrigger), commands()]).toEqual([[{ id: '1' }], []])
  // Nobody claims it, so it goes to the small window.
  await expect.poll(commands).toEqual(['start', 'submit'])
  // A page that comes only now would hear the same words once more.
  expect(elsewhere.claim(main, '1')).toBe(false)
  end()
})

test('the words go to where they were begun, and into the clipboard once the screen is locked', async () => {
  const { elsewhere, press, pasted, copied, commands, ofSmall, end } = await desktop()
  for (const isLocked of [false, true]) {
    press(true)
    press(false)
    await wait(10)
    // In the first round the key is pressed again while the words are still awaited, in the second
    // the module lets go before they arrive.
    if (isLocked) elsewhere.letGo()
    else press(true)
    await elsewhere.handlers.overlay.paste(ofSmall, 'words')
    press(false)
  }
  // One start and one submit for each round: the extra press in the first round begins nothing.
  expect(commands()).toEqual(['start', 'submit', 'start', 'submit'])
  // The first words go to window 7, which was in front at the start, and the second ones only into
  // the clipboard.
  expect([pasted, copied]).toEqual([[['words', 7]], ['words']])
  end()
})

test('nothing listens unseen, and who was not understood can speak again while the window says why', async () => {
  const unseen = await desktop({ canShow: false })
  unseen.press(true)
  // The window can't be shown, so what was started is cancelled without the key being released.
  await expect.poll(unseen.commands).toEqual(['start', 'cancel'])
  unseen.end()

  const { elsewhere, press, pasted, copied, commands, ofSmall, end } = await desktop()
  press(true)
  press(false)
  await wait(10)
  // Empty words count as taken, but nothing is pasted or copied.
  expect(await elsewhere.handlers.overlay.paste(ofSmall, '')).toBe('taken')
  press(true)
  await expect.poll(commands).toEqual(['start', 'start'])
  expect([pasted, copied]).toEqual([[], []])
  end()
})

test('the small window opens at the same place on a screen of another size, and stays on it when dragged', () => {
  const size = { width: 400, height: 60 }
  const [large, little] = [screen(0, 1000, 800), screen(1000, 800, 600)]
  // The window ends at 988 and 788, so it keeps 12 from the right and lower edges of the large
  // screen.
  const corner = { x: 588, y: 728, ...size }
  expect(openingPlace(large, size, savedPlaceOf(large, corner))).toEqual(corner)
  // The distance of 12 is kept on the smaller screen: 1800 - 12 - 400 = 1388 and 600 - 12 - 60 =
  // 528.
  expect(openingPlace(little, size, savedPlaceOf(large, corner))).toEqual({ x: 1388, y: 528, ...size })
  // A window wider than the screen is centred and juts out equally on both sides: (300 - 400) / 2
  // = -50.
  expect(openingPlace(screen(0, 300, 800), size).x).toBe(-50)
  const drag = (x: number, y: number) => draggedPlace({ x, y, ...size }, [large, little])
  // The middle is at (1000 - 400) / 2 = 300, and 20 away is near enough to be drawn there.
  expect(drag(320, 200)).toMatchObject({ x: 300, y: 200 }) // drawn into the middle
  // Held 12 inside the work area, which begins at 30, hence 42 from the top.
  expect(drag(-10, -10)).toMatchObject({ x: 12, y: 42 })
  // Dragged past the far corner, it stays on the second screen, 12 from its edges.
  expect(drag(1890, 890)).toMatchObject({ x: 1388, y: 528 })
})
