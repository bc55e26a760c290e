/*
 * Runs one story in three parts: an environment from a terminal comes back as it is, one from a
 * menu is merged with the shell's answer, and a shell that takes too long is passed over until it
 * answers.
 */
import { expect, it } from 'vitest'
import { createUserEnvironment } from '.'

it('asks the login shell only where no terminal has told the environment, and not for long', async () => {
  const warnings: string[] = []
  const log = { info() {}, warn: (message: string) => void warnings.push(message) }
  let shells = 0
  const readShell = async () => {
    shells += 1
    return { PATH: '/own/bin:/usr/bin', JAVA_HOME: '/java', DISPLAY: ':9', SHLVL: '2', '  broken': 'x' }
  }
  const menu = { PATH: '/usr/bin:/bin', DISPLAY: ':0' }
  const options = { log, platform: 'linux', readShell } as const

  const terminal = { ...menu, TERM: 'xterm-256color' }
  expect(await createUserEnvironment({ ...options, env: terminal })()).toBe(terminal)
  expect(shells).toBe(0)

  const fromMenu = createUserEnvironment({ ...options, env: menu })
  await fromMenu()
  // SHLVL and the malformed name are gone, the desktop's DISPLAY beats the shell's :9, and
  // /usr/bin stands once though both paths name it.
  expect(await fromMenu()).toEqual({ PATH: '/own/bin:/usr/bin:/bin', JAVA_HOME: '/java', DISPLAY: ':0' })
  expect(shells).toBe(1)

  let answer = (_: Record<string, string>) => {}
  const slow = () =>
    new Promise<Record<string, string>>((resolve) => {
      answer = resolve
    })
  const inHaste = createUserEnvironment({ ...options, env: menu, readShell: slow, limitMs: 20 })
  expect(await inHaste()).toBe(menu)
  expect(warnings).toHaveLength(1)
  answer({ PATH: '/own/bin' })
  // The late answer is merged in a later turn, so this asks until it shows.
  await expect.poll(inHaste).toMatchObject({ PATH: '/own/bin:/usr/bin:/bin' })
})
