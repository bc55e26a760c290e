/*
 * Starts a private PulseAudio process in a temporary folder, so that tests can mute an output
 * without touching the sound of the computer. A Unix socket in that folder is its address for
 * `pactl` and also the sign that it has started. The caller has to await `close`, or the folder
 * stays behind.
 */
import { execFile, spawn } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'

export const hasSoundServer = fs.existsSync('/usr/bin/pulseaudio') && fs.existsSync('/usr/bin/pactl')

/** A sound server without a sound card, whose one output is called "speakers". */
export async function soundServer() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-sound-'))
  const socket = path.join(folder, 'native')
  const env = { ...process.env, PULSE_SERVER: `unix:${socket}`, XDG_RUNTIME_DIR: folder, HOME: folder }
  const modules = [
    'module-null-sink sink_name=speakers',
    `module-native-protocol-unix auth-anonymous=1 socket=${socket}`,
  ]
  const options = ['-n', '--daemonize=no', '--exit-idle-time=-1', '--use-pid-file=no', '--disable-shm']
  const server = spawn('pulseaudio', [...options, ...modules.flatMap((one) => ['-L', one])], { env, stdio: 'ignore' })
  // A test that fails closes nothing.
  process.once('exit', () => server.kill())
  // Listens from the start, so an early end is not missed. `error` counts too, since a program
  // that cannot be started may give no `exit`.
  const ended = new Promise((resolve) => server.on('exit', resolve).on('error', resolve))
  const ask = async (...args: readonly string[]) => (await promisify(execFile)('pactl', args, { env })).stdout.trim()
  // Looks up to 200 times, 50 ms apart, so a start may take about ten seconds.
  for (let tries = 0; tries < 200 && !fs.existsSync(socket); tries++) await wait(50)
  return {
    /** By which programs find it. */
    env: { PULSE_SERVER: env.PULSE_SERVER },
    isMuted: async () => (await ask('get-sink-mute', 'speakers')) === 'Mute: yes',
    mute: (isMuted: boolean) => ask('set-sink-mute', 'speakers', isMuted ? '1' : '0'),
    async close() {
      server.kill()
      // The folder goes only after the process has ended, since it works in there.
      await ended
      fs.rmSync(folder, { recursive: true, force: true })
    },
  }
}
