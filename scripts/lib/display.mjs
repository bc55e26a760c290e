import { spawn } from 'node:child_process'
import fs from 'node:fs'

const has = (program) => (process.env.PATH ?? '').split(':').some((folder) => fs.existsSync(`${folder}/${program}`))

/** Runs the work with a display of its own, so that no test shows on the user's desktop or depends on it. */
export async function withDisplay(work, { fail, installDebianPackages }) {
  if (process.platform !== 'linux') return work(process.env)
  const fonts = fs.existsSync('/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc')
  if (!has('Xvfb') || !fonts) await installDebianPackages(['xvfb', 'fonts-noto-cjk'])
  if (!has('Xvfb')) fail('The tests open windows on a virtual display: install it with "sudo apt install xvfb".')
  // The pointer rests in the middle of the screen, which is so large that no window lies there: a window that opens
  // or closes above or below would else get a movement of the mouse that nobody made, in the middle of a click.
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '3200x2000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const display = await new Promise((resolve, reject) => {
    screen.stdio[3].on('data', (number) => resolve(`:${String(number).trim()}`))
    screen.on('error', reject)
    screen.on('exit', (code) => reject(new Error(`the virtual display ended with code ${code}`)))
  })
  const { WAYLAND_DISPLAY: _, ...env } = process.env
  try {
    return await work({ ...env, DISPLAY: display })
  } finally {
    screen.removeAllListeners('exit')
    screen.kill()
  }
}
