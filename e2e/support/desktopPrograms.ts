import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'

const LAUNCHER = ['/usr/libexec/at-spi-bus-launcher', '/usr/lib/at-spi2-core/at-spi-bus-launcher'].find(fs.existsSync)

/** The programs of Debian that a desktop with readable windows needs. */
export const hasDesktopPrograms = Boolean(LAUNCHER) && fs.existsSync('/usr/bin/zenity')

export interface DesktopPrograms {
  /** With this a program belongs to the desktop. */
  readonly env: Readonly<Record<string, string>>
  /** A form in a window; the answer has what was written there once it is sent. */
  openForm(title: string, fields: readonly string[]): Promise<string>
  stop(): void
}

/** A message bus on which programs tell what their windows hold, and a program that asks for an address. */
export async function startDesktop(home: string, display: string): Promise<DesktopPrograms> {
  const children: ChildProcess[] = []
  const runtimeDir = path.join(home, 'run')
  fs.mkdirSync(runtimeDir, { recursive: true, mode: 0o700 })
  const bare = { HOME: home, PATH: '/usr/bin:/bin', DISPLAY: display, XDG_RUNTIME_DIR: runtimeDir, LANG: 'C.UTF-8' }
  const start = (program: string, args: readonly string[], env: Record<string, string>) => {
    const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'ignore'] })
    children.push(child)
    return child
  }
  const bus = start('/usr/bin/dbus-daemon', ['--session', '--nofork', '--print-address'], bare)
  const [address] = await once(bus.stdout ?? bus, 'data')
  const env = { ...bare, DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
  start(LAUNCHER ?? '', ['--launch-immediately'], env)
  return {
    env: { DBUS_SESSION_BUS_ADDRESS: env.DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR: runtimeDir },
    async openForm(title, fields) {
      const entries = fields.map((field) => `--add-entry=${field}`)
      const form = start('/usr/bin/zenity', ['--forms', `--title=${title}`, '--text=Please', ...entries], env)
      let written = ''
      form.stdout?.setEncoding('utf8').on('data', (text) => (written += text))
      await once(form, 'close')
      return written.trim()
    },
    stop() {
      for (const child of children.reverse()) child.kill()
    },
  }
}
