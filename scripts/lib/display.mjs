import { spawn } from 'node:child_process'
import fs from 'node:fs'

const has = (program) => (process.env.PATH ?? '').split(':').some((folder) => fs.existsSync(`${folder}/${program}`))

/**
 * Runs the work with displays of its own, so that no test shows on the user's desktop or depends on it. Work that runs
 * side by side takes one of `MARNU_DISPLAYS` each: a display has one clipboard, one pointer and one focus.
 */
export async function withDisplay(work, { fail, installDebianPackages, count = 1 }) {
  if (process.platform !== 'linux') return work(process.env)
  const fonts = fs.existsSync('/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc')
  if (!has('Xvfb') || !fonts) await installDebianPackages(['xvfb', 'fonts-noto-cjk'])
  if (!has('Xvfb')) fail('The tests open windows on a virtual display: install it with "sudo apt install xvfb".')
  const servers = []
  try {
    const displays = await Promise.all(Array.from({ length: count }, () => startDisplay(servers)))
    const { WAYLAND_DISPLAY: _, ...env } = process.env
    return await work({ ...env, DISPLAY: displays[0], MARNU_DISPLAYS: displays.join(' ') })
  } finally {
    for (const server of servers) server.kill()
  }
}

function startDisplay(servers) {
  // The pointer rests in the middle of the screen, which is so large that no window lies there: a window that opens
  // or closes above or below would else get a movement of the mouse that nobody made, in the middle of a click.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '3200x2000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  servers.push(server)
  return new Promise((resolve, reject) => {
    server.stdio[3].on('data', (number) => resolve(`:${String(number).trim()}`))
    server.on('error', reject)
    server.on('exit', (code) => reject(new Error(`the virtual display ended with code ${code}`)))
  })
}
