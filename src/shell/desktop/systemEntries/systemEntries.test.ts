/*
 * Runs the system entries against real folders, a real shell and, where present, the desktop's own
 * tools, and looks at what ends up on disk. The Linux and Mac tests live in a temporary home that
 * the environment points to, while the Windows test answers for reg.exe from a map in memory.
 * Several tests make entries for two or more app folders that share one home, because `renew` has
 * to decide whether an existing entry may be taken over or belongs to somebody else.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { testDeps } from '../desktop.testing'
import type { Programs } from '../programs'
import { createPrograms } from '../programs'
import { createSystemEntries } from './index'
import { installCommand, isCancelledByUser } from './mac'

const folders: string[] = []
afterEach(() => {
  // `splice(0)` empties the list while handing out its content, so a folder is removed once and
  // the next test starts with an empty list.
  for (const folder of folders.splice(0)) fs.rmSync(folder, { recursive: true, force: true })
})

const temporary = () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-entries-'))
  folders.push(folder)
  return folder
}

/** A home, and the app in a folder whose name could break a command line. */
function linuxUser(home = temporary(), appName = 'a "b" $HOME %U `c`; d', data = 'my data') {
  const app = path.join(home, appName)
  fs.mkdirSync(path.join(app, 'scripts'), { recursive: true })
  const said = path.join(home, 'said.json')
  // The script notes how it was started: first the data folder from its environment, then its
  // arguments, which `heard` reads back as one array. Stringifying `said` turns the path into a
  // JavaScript literal, so no character in it can end the string early.
  const tell = `require('fs').writeFileSync(${JSON.stringify(said)}, JSON.stringify([process.env.TOVRA_USER_DATA_DIR, ...process.argv.slice(2)]))`
  // An .mjs file is an ES module and has no `require` of its own, so one is made before the noted
  // line runs.
  fs.writeFileSync(
    path.join(app, 'scripts/open.mjs'),
    `import { createRequire } from 'node:module'; const require = createRequire('/'); ${tell}`,
  )
  // The home's own `bin` comes first in PATH, so a program that a test puts there wins over the
  // system's. The XDG folders all lie in the home, which keeps the real user's settings out of the
  // test and untouched by it.
  const env = {
    HOME: home,
    PATH: `${path.join(home, 'bin')}:/usr/bin:/bin`,
    XDG_DATA_HOME: path.join(home, 'share'),
    XDG_DATA_DIRS: path.join(home, 'system'),
    XDG_CONFIG_HOME: path.join(home, 'config'),
    TOVRA_USER_DATA_DIR: path.join(home, data),
  }
  const deps = testDeps({ root: home, env })
  const entries = createSystemEntries({ ...deps, paths: { ...deps.paths, app } }, createPrograms(env))
  return { home, app, env, entries, heard: () => JSON.parse(fs.readFileSync(said, 'utf8')) as string[] }
}

/**
 * When gio isn't installed the status is null rather than 0, and the test that needs it is skipped
 * instead of failing.
 */
const hasGio = spawnSync('gio', ['version']).status === 0

test.runIf(hasGio)(
  'the desktop opens folders and links with the app, and leaves folders to the file manager',
  async () => {
    const { home, env, entries, heard } = linuxUser()
    const files = path.join(home, 'system/applications/files.desktop')
    fs.mkdirSync(path.dirname(files), { recursive: true })
    fs.writeFileSync(files, '[Desktop Entry]\nType=Application\nName=Files\nExec=true\nMimeType=inode/directory;\n')
    // As the real one does: whoever was added last comes first.
    fs.mkdirSync(path.join(home, 'bin'))
    // The doubled backslashes leave `\n` for the shell's printf to expand. The cache names
    // marnu.desktop for folders, so the expectation of files.desktop further down would fail if
    // the app pushed the file manager aside.
    const cache = 'printf "[MIME Cache]\\ninode/directory=marnu.desktop;\\n" > "$1/mimeinfo.cache"'
    fs.writeFileSync(path.join(home, 'bin/update-desktop-database'), `#!/bin/sh\n${cache}\n`, { mode: 0o755 })
    const opensWith = (type: string) => execFileSync('xdg-mime', ['query', 'default', type], { env }).toString().trim()

    await entries.apps?.set(true)
    expect(await entries.apps?.isOn()).toBe(true)
    for (const type of ['x-scheme-handler/marnu', 'application/x-marnu-share', 'application/x-marnu']) {
      expect(opensWith(type)).toBe('marnu.desktop')
    }
    expect(opensWith('inode/directory')).toBe('files.desktop')
    execFileSync('gio', ['launch', path.join(env.XDG_DATA_HOME, 'applications/marnu.desktop'), home], { env })
    // The launch doesn't wait for the script. Until said.json is there `heard` throws, which
    // `waitFor` takes as a reason to try again. The loose match of the folder accepts a plain path
    // as well as a file URL.
    await vi.waitFor(() => expect(heard()).toEqual([env.TOVRA_USER_DATA_DIR, expect.stringContaining(home)]), 5_000)

    await entries.apps?.set(false)
    expect(await entries.apps?.isOn()).toBe(false)
    expect(opensWith('x-scheme-handler/marnu')).toBe('')
  },
)

test('an entry follows the app when it moves, but not when the user or another copy has changed it', async () => {
  const { home, app, env, entries } = linuxUser()
  const file = path.join(env.XDG_CONFIG_HOME, 'autostart/marnu.desktop')
  const link = path.join(home, 'bin/marnu')
  await entries.login?.set(true)
  await entries.command?.set(true)

  // A second copy in the same home with the same data folder. As long as the first one's script
  // exists, the entry isn't the copy's to take, so its `renew` changes nothing and its `isOn`
  // stays false.
  const copy = linuxUser(home, 'copy')
  await copy.entries.renew()
  expect([await entries.login?.isOn(), await copy.entries.login?.isOn()]).toEqual([true, false])
  // Now the entry leads to a script that is gone, which is what allows the copy to claim it.
  fs.rmSync(app, { recursive: true })
  await copy.entries.renew()
  expect([await copy.entries.login?.isOn(), await copy.entries.command?.isOn()]).toEqual([true, true])
  expect(fs.realpathSync(link)).toBe(path.join(copy.app, 'scripts/open.mjs'))

  const before = fs.readFileSync(file, 'utf8')
  // The same app folder as the copy, but with other data. The entry would start the app on the
  // first data folder, so it must stay byte for byte.
  const other = linuxUser(home, 'copy', 'other data')
  await other.entries.renew()
  expect(fs.readFileSync(file, 'utf8')).toBe(before)

  // `Hidden=true` makes a desktop treat an autostart entry as deleted. `renew` must not write over
  // it, or the app would start again at login against the user's choice.
  fs.appendFileSync(file, 'Hidden=true\n')
  await copy.entries.renew()
  expect(await copy.entries.login?.isOn()).toBe(false)
})

test('entries of an installed app lead to the version in force, also after an update', async () => {
  const home = temporary()
  // The layout of an installed app: `../../current` seen from `marnu/releases/1.0.0` is
  // `marnu/current`, and both have the same real path, so the start command goes through the link.
  fs.mkdirSync(path.join(home, 'marnu/releases/1.0.0'), { recursive: true })
  fs.symlinkSync('releases/1.0.0', path.join(home, 'marnu/current'))
  const { entries } = linuxUser(home, 'marnu/releases/1.0.0')
  await entries.command?.set(true)
  // `readlinkSync` shows the text of the link itself. `realpathSync` would resolve `current` too
  // and hide whether the version's folder had been written.
  expect(fs.readlinkSync(path.join(home, 'bin/marnu'))).toBe(path.join(home, 'marnu/current/scripts/open.mjs'))
})

test('a program of the user with the same name stays', async () => {
  const { home, entries } = linuxUser()
  // A plain file, not a link, stands where the command would go. Turning the command on must fail
  // and turning it off must do nothing, both without touching the content.
  fs.mkdirSync(path.join(home, 'bin'))
  fs.writeFileSync(path.join(home, 'bin/marnu'), 'mine')
  await expect(entries.command?.set(true)).rejects.toThrow('is no link')
  await entries.command?.set(false)
  expect(fs.readFileSync(path.join(home, 'bin/marnu'), 'utf8')).toBe('mine')
})

test('the Mac command replaces links, but no folder, whatever the names hold', () => {
  const root = temporary()
  // Quotes and a command substitution in the names: if the shell ever expanded them, a file `x`
  // would appear in `root`, the working directory, which the last line rules out.
  const script = path.join(root, "it's; $(touch x)")
  const link = path.join(root, "b'in/marnu")
  const install = () => spawnSync('/bin/sh', ['-c', installCommand(script, link)], { cwd: root, encoding: 'utf8' })
  fs.mkdirSync(path.join(root, 'old'))
  fs.mkdirSync(path.dirname(link))
  // The link leads to a folder on purpose. A plain `ln -s` would follow it and put the new link
  // inside `old` instead of replacing it.
  fs.symlinkSync(path.join(root, 'old'), link)
  expect(install().status).toBe(0)
  expect(fs.readlinkSync(link)).toBe(script)
  fs.rmSync(link)
  fs.mkdirSync(link)
  expect(install()).toMatchObject({ status: 1, stderr: `${link} is a directory\n` })
  expect(fs.readdirSync(root)).not.toContain('x')
})

test('the Mac starts the app at login from where it has moved to', async () => {
  const home = temporary()
  const entriesOf = (app: string, env: Record<string, string> = {}) => {
    // `facts` and `paths` are taken out of the rest so that single fields can be replaced while
    // the others keep their test values.
    const { facts, paths, ...deps } = testDeps({ root: home, env })
    fs.mkdirSync(path.join(home, app, 'scripts'), { recursive: true })
    fs.writeFileSync(path.join(home, app, 'scripts/open.mjs'), '')
    const here = {
      ...deps,
      facts: { ...facts, platform: 'darwin' as const },
      paths: { ...paths, app: path.join(home, app) },
    }
    return createSystemEntries(here, createPrograms(env))
  }
  await entriesOf('a & b').login?.set(true)
  const moved = entriesOf('c')
  await moved.renew()
  expect(await moved.login?.isOn()).toBe(false) // the first one is still there
  fs.rmSync(path.join(home, 'a & b'), { recursive: true })
  // This one has another data folder, so it must leave the orphaned entry alone. Had it taken the
  // entry, the `renew` of `c` on the next line would find a living script and the last check would
  // fail.
  await entriesOf('d', { TOVRA_USER_DATA_DIR: '/other' }).renew()
  await moved.renew()
  expect(await moved.login?.isOn()).toBe(true)
})

test('a refused administrator prompt is no failure', () => {
  // Case and spelling vary between the texts, and the last one even lacks a letter; each has to
  // count as a refusal.
  for (const text of ['execution error: User canceled. (-128)', 'user Cancelled', 'User canelled']) {
    expect(isCancelledByUser(text)).toBe(true)
  }
  expect(isCancelledByUser('ln: /usr/local/bin: Read-only file system')).toBe(false)
})

test('Windows is told once how files, folders and links open, and again after a move', async () => {
  const registry = new Map<string, string>()
  let writes = 0
  const run: Programs['run'] = async (_file, [verb, key, ...args]) => {
    // One map entry for each value: the key, a space, then the name. The key's own value has no
    // name and so ends in the space, which is why `command` below looks up a place with a trailing
    // space.
    const place = `${key} ${args[0] === '/v' ? args[1] : ''}`
    const found = registry.get(place)
    if (verb === 'add') {
      writes++
      registry.set(place, args[args.indexOf('/d') + 1] ?? '')
    }
    // The layout of a reg.exe answer, with the type between name and data, as the reading code
    // searches for `REG_SZ`. A missing value gives no text and exit code 1.
    const answer = found === undefined ? '' : `\r\n${key}\r\n    (Default)    REG_SZ    ${found}\r\n\r\n`
    // Consoles have a character set of their own.
    const stdout = Buffer.from(answer.replace(/[^ -~\s]/g, '\xd3'), 'latin1')
    return { code: verb === 'query' && found === undefined ? 1 : 0, stdout, stderr: '', stillRunning: false }
  }
  const entriesOf = (root: string) => {
    const { facts, ...deps } = testDeps({ root })
    return createSystemEntries(
      { ...deps, facts: { ...facts, platform: 'win32' } },
      { find: async () => undefined, run },
    )
  }
  // The entries are made anew for each start, so only the registry carries over. The result is the
  // number of writes in this start alone.
  const start = async (root: string) => {
    writes = 0
    await entriesOf(root).renew()
    return writes
  }
  const command = (name: string) => registry.get(`HKCU\\Software\\Classes\\${name}\\command `)

  // On an empty registry each value is written exactly once; two values for the same place would
  // make the count larger than the map.
  expect(await start('/one')).toBe(registry.size)
  expect(command('Directory\\shell\\OpenInMarnu')).toBe(
    `"${process.execPath}" "/one/scripts/open.mjs" --open-folder "%V"`,
  )
  expect(command('marnu\\shell\\open')).toMatch(/ "%1"$/)
  expect(await start('/one')).toBe(0)
  expect(await start('/two')).toBeGreaterThan(0)
  expect(command('Directory\\shell\\OpenInMarnu')).toContain('/two/')
  // Coming from `/two`, the part between the plain surroundings is `two`, which has no foreign
  // letter, so the values are rewritten. On the next start 用户 reads back as `ÓÓ` and passes as the
  // same, hence no writes.
  expect(await start('/用户')).toBeGreaterThan(0)
  expect(await start('/用户')).toBe(0)
  const { login } = entriesOf('/用户')
  await login?.set(true)
  expect(await login?.isOn()).toBe(true)
})
