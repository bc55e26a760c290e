import { readdir, readFile } from 'node:fs/promises'

const SIGN = 'MARNU_PI_HOME'

/** For the environment of a pi, and so of what it starts. */
export const signFor = (configHome: string) => ({ [SIGN]: configHome })

/**
 * Ends the commands that a killed pi has left behind: it starts each in a session of its own. Only Linux lets others see
 * by their environment whose they are.
 */
export async function endLeftCommands(configHome: string): Promise<void> {
  if (process.platform !== 'linux') return
  const sign = `\0${SIGN}=${configHome}\0`
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name))
  await Promise.all(
    pids.map(async (pid) => {
      try {
        const environment = await readFile(`/proc/${pid}/environ`, 'utf8')
        if (`\0${environment}\0`.includes(sign)) process.kill(Number(pid), 'SIGKILL')
      } catch {
        // It has ended, or belongs to somebody else.
      }
    }),
  )
}
