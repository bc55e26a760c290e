/*
 * Takes a host through its whole life, first by the app's own windows and then by the modules
 * beneath them. The first test adds a host in the settings, connects, fetches a file, makes a key,
 * accepts a changed host key and starts the app again; each step needs the state that the one
 * before left. The second test builds a pool in this process from SSH configuration files and uses
 * one connection for a jump, a proxy tunnel and a large download, breaking the line on the way.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createLogger } from '../src/main/foundation/logger'
import { askProgramHere } from '../src/main/foundation/shortPrograms'
import { createHostConfigs } from '../src/main/remoteHosts/config'
import { createHostKeys, createSshPool } from '../src/main/remoteHosts/connection'
import { downloadRemoteFile } from '../src/main/remoteHosts/files/download'
import { createAgentProxies, createHostPreferences } from '../src/main/remoteHosts/settings'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { startSshHost } from './support/sshHost'
import { answerFolderDialog } from './support/window'

const SHOTS = process.env.SHOTS
/**
 * Screenshots are taken only when SHOTS names a folder; without it, the calls do nothing.
 */
const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/${name}.png` })
}

/** The question that stands in a window of its own. */
const question = (app: RunningApp): Promise<Page> =>
  until('the question', async () => app.pages().find((page) => page.url().includes('/dialog/')), 20_000, app.output)

test('a host is added in the settings and connected, until it shows another key', async () => {
  const home = freshHome()
  const host = await startSshHost(path.join(home, 'host'))
  onTestFinished(() => host.close())
  const ssh = path.join(home, '.ssh')
  fs.mkdirSync(ssh)
  // Mixed spacing, an equals sign, a comment and CRLF line ends: the file has to be understood and
  // also kept as it is, byte for byte.
  const own = '# mine\r\nHost  old\t older\r\n  User = somebody\r\n'
  fs.writeFileSync(path.join(ssh, 'config'), own)
  // The pair has to lie in the .ssh folder for the dialog to offer it as a key to choose.
  for (const end of ['', '.pub']) fs.copyFileSync(host.identityFile + end, path.join(ssh, `id_work${end}`))
  const app = await startApp({ home })
  const { page } = app
  await page.evaluate(() => {
    location.hash = '#/settings?tab=remote-control'
  })
  await page.getByText('somebody@old · Not connected').waitFor()
  await shoot(page, 'sshHosts')

  await page.getByRole('button', { name: 'Add host…' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name for SSH').fill('build box')
  await dialog.getByLabel('Address').fill('127.0.0.1')
  await dialog.getByLabel('Port').fill(String(host.port))
  await dialog.getByLabel('User').fill(host.user)
  await dialog.getByLabel('Log in with').click()
  await page.getByRole('option', { name: 'Key file' }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  // Two things are wrong: the name has a space in it, and no key file has been chosen. The next
  // steps correct just these two.
  await expect.poll(() => dialog.getByRole('alert').count()).toBe(2)
  await shoot(page, 'sshHostWrong')
  await dialog.getByLabel('Name for SSH').fill('build')
  await dialog.getByLabel('Key', { exact: true }).click()
  await page.getByRole('option', { name: /^id_work/ }).click()
  await dialog.getByLabel('Name in Marnu').fill('Build box')
  await shoot(page, 'sshHostDialog')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  const configuration = fs.readFileSync(path.join(ssh, 'config'), 'utf8')
  // The app's hosts live in a file of their own, and the user's file gains one line. That line has
  // to come first: below "Host old older" it would count for those hosts alone. It ends in CRLF
  // like the rest of the file.
  expect(configuration).toBe(`Include ${path.join(ssh, 'marnu_hosts')}\r\n${own}`)

  const row = page.locator('[class*=row]', { hasText: 'Build box' })
  await row.getByRole('button', { name: 'Connect' }).click()
  const firstKey = await question(app)
  await shoot(firstKey, 'sshFirstKey')
  await firstKey.getByRole('button', { name: 'Connect', exact: true }).click()
  await row.getByText('· Connected').waitFor()
  await shoot(page, 'sshConnected')

  // A name that would break or run something if it reached a shell without proper quoting. The
  // folder called $HOME below does the same for variables: expanded, it would lead somewhere else.
  const odd = `it's "50%" $(touch pwned).txt`
  fs.mkdirSync(path.join(host.home, 'my work/$HOME'), { recursive: true })
  fs.writeFileSync(path.join(host.home, 'my work/$HOME', odd), 'from afar')
  const downloads = fs.mkdtempSync(path.join(home, 'downloads-'))
  await row.getByRole('button', { name: 'More about' }).click()
  await page.getByRole('menuitem', { name: 'Files…' }).click()
  for (const folder of ['my work', '$HOME']) await dialog.getByRole('button', { name: folder, exact: true }).click()
  await shoot(page, 'sshFiles')
  await dialog.getByRole('button', { name: `Save “${odd}” on this computer` }).click()
  await shoot(await question(app), 'sshSave')
  await answerFolderDialog(app, downloads)
  // Reads whatever lies in the folder, under any name. One entry with the right content means that
  // the file arrived once and left nothing beside it.
  const saved = () => fs.readdirSync(downloads).map((name) => fs.readFileSync(path.join(downloads, name), 'utf8'))
  await expect.poll(saved).toEqual(['from afar'])
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'New key…' }).click()
  await dialog.getByLabel('Passphrase', { exact: true }).fill('of my own')
  await dialog.getByRole('button', { name: 'Make key' }).click()
  await expect.poll(() => dialog.getByRole('textbox').inputValue()).toMatch(/^ssh-ed25519 /)
  await shoot(page, 'sshNewKey')
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByText(/^ed25519 · marnu@/).waitFor()

  await host.restart({ newKey: true })
  await row.getByText('shows another key').waitFor({ timeout: 30_000 })
  await row.getByRole('button', { name: 'See both keys…' }).click()
  const keys = page.getByRole('alertdialog')
  // A set, so that one fingerprint shown twice counts once. Before the text is there, match gives
  // null and the set is empty, which simply makes the poll go on.
  await expect.poll(async () => new Set((await keys.innerText()).match(/SHA256:\S+/g)).size).toBe(2)
  await shoot(page, 'sshBothKeys')
  const trust = keys.getByRole('button', { name: 'Trust the new key' })
  // The button may not be ready as soon as the dialog is, so the click waits until it is no longer
  // marked as disabled.
  await expect.poll(() => trust.getAttribute('aria-disabled')).toBeNull()
  await trust.click()
  await row.getByText('· Connected').waitFor()

  await row.getByRole('button', { name: 'More about' }).click()
  await page.getByRole('menuitem', { name: 'Edit…' }).click()
  await dialog.getByLabel('Connect as soon as Marnu starts').check()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })
  await app.quit()
  // Nobody presses Connect in this second run. The connected host can only come from the setting
  // saved above.
  const { page: next } = await startApp({ home })
  await next.evaluate(() => {
    location.hash = '#/settings?tab=general'
  })
  await next.getByRole('tab', { name: 'Devices and hosts' }).click()
  await next.getByText('1 connected').waitFor()
})

test('what a terminal reaches is reached here: by a default key, through a host that only the way names', async () => {
  const home = freshHome()
  const ssh = path.join(home, '.ssh')
  fs.mkdirSync(ssh)
  const host = await startSshHost(path.join(home, 'host'))
  onTestFinished(() => host.close())
  for (const end of ['', '.pub']) fs.copyFileSync(host.identityFile + end, path.join(ssh, `id_ed25519${end}`))
  const known = host.knownHosts()
  // One server plays both parts here, the jump as localhost and the goal as 127.0.0.1. Keys are
  // looked up by name, so its lines are needed under both.
  fs.writeFileSync(path.join(ssh, 'known_hosts'), known + known.replaceAll('127.0.0.1', 'localhost'))
  const lines = [
    'Host inner',
    '  HostName 127.0.0.1',
    `  Port ${host.port}`,
    `  ProxyJump ${host.user}@localhost:${host.port}`,
  ]
  fs.writeFileSync(path.join(ssh, 'config'), [...lines, 'Host behind', '  ProxyCommand nc %h 22', ''].join('\n'))
  // The configuration is read in this process, so its own environment has to change. Without an
  // agent socket, the key has to come from the files in .ssh.
  vi.stubEnv('HOME', home)
  vi.stubEnv('SSH_AUTH_SOCK', undefined)
  onTestFinished(() => void vi.unstubAllEnvs())

  const log = createLogger('test')
  const configs = createHostConfigs({ env: process.env, ask: askProgramHere, log })
  const pool = createSshPool({
    ...{ readConfigs: configs.readHosts, resolveConfig: configs.resolve, log },
    hostKeys: createHostKeys(path.join(home, 'known')),
    // A no to every first key: connecting works only if both names are found among the known
    // hosts.
    confirmFirstKey: async () => false,
  })
  onTestFinished(() => pool.close())
  // A way that needs a ProxyCommand is refused with a code of its own.
  await expect(pool.connect('behind')).rejects.toMatchObject({ code: 'SSH_CONFIG_AUTH_UNSUPPORTED' })
  const inner = await pool.connect('inner')

  // An agent there gets to the network by a proxy of this computer, also after a break.
  const proxy = http.createServer((request, answer) => answer.end(`fetched ${request.url}`)).listen(0, '127.0.0.1')
  onTestFinished(() => void proxy.close())
  await once(proxy, 'listening')
  const preferences = createHostPreferences(home, log)
  const proxies = createAgentProxies(preferences, pool, log)
  onTestFinished(proxies.dispose)
  const { port: localPort } = proxy.address() as AddressInfo
  preferences.patch('inner', {
    agentProxy: { enabled: true, mode: 'tunnel', localHost: '127.0.0.1', localPort, remotePort: host.port },
  })
  const fetchThere = async () => {
    // Asked anew for each try, as the port of the tunnel may be another one after a break.
    const env = await proxies.environmentFor('inner')
    // A bare request by hand, so the host needs no HTTP client. As clients do with a proxy, it
    // names the full address, which the server above gives back. With HTTP/1.0 the connection
    // closes after the answer, and that ends cat.
    const script = `exec 3<>/dev/tcp/127.0.0.1/${new URL(env.http_proxy ?? '').port}; printf 'GET http://a/ HTTP/1.0\\r\\n\\r\\n' >&3; cat <&3`
    return (await inner.exec('bash -s', { input: script, timeoutMs: 5000 })).stdout
  }
  // The port that the user likes is taken: another one does.
  expect(await fetchThere()).toContain('fetched http://a/')
  host.line.cut()
  await until('the tunnel', async () => (await fetchThere().catch(() => '')).includes('fetched'), 30_000)

  // Large enough to be under way when it is cancelled. The text has 21 bytes, so the buffer ends
  // in the middle of it, after 10 of them.
  const big = Buffer.alloc(9_000_001, 'some bytes of a film ')
  fs.writeFileSync(path.join(host.home, 'film'), big)
  const target = path.join(home, 'film')
  const end = new AbortController()
  const cancelled = downloadRemoteFile(inner, path.join(host.home, 'film'), target, {
    signal: end.signal,
    onProgress(done) {
      // A report of 0 is passed over, so the download is cancelled when some bytes have already
      // come. The line is frozen first: cancelling has to work without any reply from the host.
      if (!done) return
      host.line.freeze()
      end.abort()
    },
  })
  await expect(cancelled).rejects.toThrow()
  // Neither the file nor a partial one whose name starts the same way may stay behind.
  expect(fs.readdirSync(home).filter((name) => name.startsWith('film'))).toEqual([])
  host.line.thaw()
  // The pool connects again, and the same "inner" object is used for the second download.
  await pool.connect('inner')
  const watch = { signal: new AbortController().signal, onProgress: () => {} }
  await downloadRemoteFile(inner, path.join(host.home, 'film'), target, watch)
  expect(fs.readFileSync(target).equals(big)).toBe(true)
})
