/*
 * Leads two linked apps, each on a display of its own, through the life of a shared screen:
 * refused, watched, controlled, ended, allowed again and finally shut out. The tower is the
 * computer that is seen and the laptop the one that looks; viewer is a page of the laptop and
 * strip a page of the tower. Typing and copying are checked outside the apps, in a file written by
 * a terminal and in the clipboard of the tower's display. The steps build on each other and can't
 * be reordered.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { freshHome, type RunningApp, until } from './support/app'
import { linkedApps } from './support/linkedApps'
import { ownDisplay } from './support/ownDisplay'
import { answerDialog } from './support/window'

const SHOTS = process.env.SHOTS
/**
 * The programs are looked for in /usr/bin alone. If one is missing there, the test is skipped,
 * even if PATH has it elsewhere.
 */
const hasPrograms = ['Xvfb', 'openbox', 'xterm', 'xdotool', 'xclip'].every((name) => fs.existsSync(`/usr/bin/${name}`))
type Scope = { readonly hostBridge: HostBridge }

test.skipIf(!hasPrograms)(
  'one computer sees the screen of the other, types and copies there, and is shut out',
  async () => {
    const home = freshHome()
    const [cloud, there, here] = await Promise.all([startCloud(), ownDisplay(home), ownDisplay(home, '1600x1000')])
    // Registered before the apps are linked, so that the displays and the cloud are also closed
    // when linking fails.
    onTestFinished(async () => {
      there.stop()
      here.stop()
      await cloud.close()
    })
    // The displays are given in the order of the apps: the tower gets "there", the laptop "here".
    // The xdotool and xclip calls below rely on this.
    const [tower, laptop] = await linkedApps(cloud, 2, { displays: [there.name, here.name] })
    if (!tower || !laptop) throw new Error('both apps are needed')
    await answerDialog(tower, 'I know it')
    const said = path.join(home, 'said')
    // A terminal hands its input on by the line, so the file gets the typed words only after
    // Enter.
    const script = `cat > ${said}`

    const openDevices = async ({ page }: RunningApp) => {
      await page.getByRole('link', { name: 'Settings' }).click()
      await page.getByRole('tab', { name: 'Devices' }).click()
    }
    await openDevices(laptop)
    await laptop.page.getByRole('button', { name: 'See screen' }).click()
    const viewer = await until('the viewer', async () =>
      laptop.pages().find((one) => one.url().includes('#/remote-desktop')),
    )
    // The viewer is opened before the tower shares anything, so the refusal comes first.
    await viewer.getByText(/ doesn’t show its screen\./).waitFor()
    await openDevices(tower)
    await tower.page.getByRole('switch', { name: 'Let my other devices see this screen' }).click()
    await tower.page.getByRole('switch', { name: 'Let my other devices see this screen', checked: true }).waitFor()
    if (SHOTS) await tower.page.screenshot({ path: `${SHOTS}/screen-settings.png` })
    await viewer.getByRole('button', { name: 'Connect again' }).click()
    await viewer.getByText('You only watch.').waitFor()
    // Soon nobody in between sees it any more.
    await viewer.getByText('which can see it').waitFor({ state: 'detached' })
    if (SHOTS) await viewer.screenshot({ path: `${SHOTS}/screen-watched.png` })
    const strip = await until('the strip', async () => tower.pages().find((one) => one.url().includes('screen-strip')))
    await strip.getByText(/ sees this screen$/).waitFor()

    there.start('xterm', '-u8', '-geometry', '80x20+200+300', '-T', 'the terminal', '-e', 'sh', '-c', script)
    const hands = (...args: readonly string[]) =>
      spawnSync('xdotool', args, { env: there.env, encoding: 'utf8' }).stdout
    // Keys go to the active window of that display, so the terminal has to be in front before
    // anything is typed.
    await until('the terminal', async () => hands('getactivewindow', 'getwindowname').includes('the terminal'))
    await viewer.getByRole('button', { name: 'Use mouse and keyboard' }).click()
    await viewer.getByText('You control this computer.').waitFor()
    await strip.getByText(/ controls this computer$/).waitFor()
    const picture = viewer.locator('canvas')
    const { width = 0, height = 0 } = (await picture.boundingBox()) ?? {}
    // Into the terminal.
    await picture.click({ position: { x: (width * 400) / 1280, y: (height * 450) / 800 } })
    await viewer.keyboard.type('Hello, Tower!')
    // insertText gives the page an input event without key presses, so this text takes another way
    // than the typed one above.
    await viewer.keyboard.insertText(' 你好')
    await viewer.keyboard.press('Enter')
    const words = () => (fs.existsSync(said) ? fs.readFileSync(said, 'utf8') : '')
    await until('the words', async () => words() === 'Hello, Tower! 你好\n', undefined, words)
    if (SHOTS) await viewer.screenshot({ path: `${SHOTS}/screen-steered.png` })

    // The direct line does without the relay.
    cloud.deviceLink.cut(laptop.deviceId, 3000)
    // The text enters the laptop's clipboard from outside the app. Control+v in the viewer then
    // has to bring it into the clipboard of the tower's display, which copiedThere reads.
    here.start('xclip', '-selection', 'clipboard').stdin?.end('copied here')
    await viewer.keyboard.press('Control+v')
    const copiedThere = () =>
      spawnSync('xclip', ['-selection', 'clipboard', '-o'], { env: there.env, encoding: 'utf8' }).stdout
    await until('the clipboard', async () => copiedThere() === 'copied here')

    // A key that is held when the user there ends it goes up at once.
    await viewer.keyboard.down('Control')
    await strip.getByRole('button', { name: 'Stop' }).click()
    await viewer.getByText(/^It was ended at /).waitFor()
    await until('the end of the strip', async () => strip.isClosed())
    if (SHOTS) await viewer.screenshot({ path: `${SHOTS}/screen-ended.png` })

    // It doesn't come back unasked.
    await viewer.getByRole('button', { name: 'Connect again' }).click()
    // The first time, the switch in the settings was enough. After a Stop, the user at the tower
    // has to agree in a dialog.
    await answerDialog(tower, 'Allow')
    await viewer.getByText('You only watch.').waitFor()
    await tower.page.evaluate(
      (deviceId) => (globalThis as unknown as Scope).hostBridge.deviceLink.revokeController(deviceId),
      laptop.deviceId,
    )
    await viewer.getByText(/ has shut this computer out\.$/).waitFor()
    // Only frames that come after this point are looked at. Small ones may still pass in the next
    // 1.5 seconds, but a text of more than 20,000 characters fails the test.
    const frames = cloud.deviceLink.frames.length
    await new Promise((resolve) => setTimeout(resolve, 1500))
    expect(cloud.deviceLink.frames.slice(frames).some(({ text }) => text.length > 20_000)).toBe(false)
  },
  200_000,
)
