/*
 * Starts the desktop services with an environment that holds nothing but a dead bus address, then
 * asks each service in turn. Missing parts must show up as the documented answers (null, false, a
 * text or a rejection) and not as a crash or a long wait.
 */
import { rm } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { temporaryFolder, testDeps } from './desktop.testing'
import { createDesktopServices } from './index'

test('a machine without any desktop starts at once, and every service says what it lacks', async () => {
  const root = await temporaryFolder()
  const logged: string[] = []
  const started = Date.now()
  const env = { DBUS_SYSTEM_BUS_ADDRESS: 'unix:path=/nowhere/bus' }
  const services = await createDesktopServices(testDeps({ root, env, log: (level) => logged.push(level) }))
  // Leaves room for the 400 ms that the start may spend waiting for the appearance.
  expect(Date.now() - started).toBeLessThan(1000)
  expect(await services.tray.create({ iconPath: '/a.png', toolTip: '', onClick() {} })).toBeNull()
  expect(await services.notifications.show({ title: 'a', body: 'b' })).toBe(false)
  expect([await services.power.idleState(1), await services.power.idleSeconds()]).toEqual(['unknown', null])
  expect(services.appearance.isDark()).toBeNull()
  expect(services.encryption.keyHome).toBe('key-file')
  expect(await services.opener.openPath(root)).not.toBe('')
  expect(await services.opener.openPath(`${root}/none`)).toContain('no such file')
  // The text "--help" is no address at all; the others parse, but their protocols are not on the
  // opener's list.
  for (const address of ['file:///etc/passwd', 'javascript:alert(1)', '--help', 'ssh://host']) {
    await expect(services.opener.openExternal(address)).rejects.toThrow('Only web and mail')
  }
  await expect(services.clipboard.writeText('x')).rejects.toThrow('no page')
  await expect(services.dialogs.showMessageBox({ type: 'info', message: 'a', buttons: [] })).rejects.toThrow('no page')
  // The log function keeps the levels alone, so this looks for the level "error".
  expect(logged).not.toContain('error')
  services.dispose()
  await rm(root, { recursive: true })
})
