/*
 * Puts the app in the desktop's menu, starts it at login and gives it a command in a folder of the
 * user's. Two of the entries are desktop files and the third is a link, all made from the same
 * start command. Switching the menu entry also writes or removes a description of the app's file
 * types and runs the desktop's own tools, in an order that keeps the user's program for folders.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { BRAND_NAME, DEEP_LINK_SCHEMES } from '@marnu/maker-shared/brandIdentity'
import type { ShellSystemEntries, SystemEntry } from '../../types'
import { desktopIdOf } from '../desktopId'
import type { Programs } from '../programs'
import type { DesktopDeps } from '../types'
import { type DesktopFileOptions, desktopFileEntry } from './desktopFile'
import { linkEntry } from './linkEntry'
import type { StartCommand } from './startCommand'

const FOLDER = 'inode/directory'
/** Files of the app's own, by the ends of their names. */
const FILE_TYPES = {
  'application/x-marnu': { comment: 'Marnu plugin', endings: ['marnu'] },
  'application/x-marnu-share': { comment: 'Marnu shared session', endings: ['mshare', 'tovrashare'] },
}
/**
 * FOLDER is not among these, though MimeType names it: the app offers to open folders but isn't
 * made the default for them.
 */
const OWN_TYPES = [...Object.keys(FILE_TYPES), ...DEEP_LINK_SCHEMES.map((scheme) => `x-scheme-handler/${scheme}`)]
const PROGRAM_LIMIT_MS = 15_000

/** All of it lies in the user's own folders, where every desktop looks. */
export function createLinuxEntries(deps: DesktopDeps, programs: Programs, start: StartCommand): ShellSystemEntries {
  const { env, paths, applicationName } = deps
  const name = applicationName.toLowerCase()
  const shared = env.XDG_DATA_HOME
  // A relative XDG_DATA_HOME is ignored in favour of the usual folder.
  const data = shared && path.isAbsolute(shared) ? shared : path.join(paths.home, '.local/share')
  const common = { Name: applicationName, Icon: path.join(paths.resources, 'icon.png') }

  const apps = appsEntry(programs, data, {
    file: path.join(data, 'applications', desktopIdOf(applicationName)),
    start,
    field: '%U',
    values: {
      ...common,
      Comment: 'A desktop workbench for AI coding agents',
      Categories: 'Development;',
      StartupWMClass: BRAND_NAME,
      MimeType: `${[FOLDER, ...OWN_TYPES].join(';')};`,
    },
  })
  const login = desktopFileEntry({ file: path.join(paths.config, `autostart/${name}.desktop`), start, values: common })
  // Resolving drops a slash at the end, so "/home/u/bin/" in PATH matches "/home/u/bin".
  const onPath = (env.PATH ?? '').split(path.delimiter).map((folder) => path.resolve(folder))
  const usual = ['.local/bin', 'bin'].map((folder) => path.join(paths.home, folder))
  const isOnPath = usual.some((folder) => onPath.includes(folder))
  // With only ~/bin in PATH the link goes there; with neither folder in it, the link goes to
  // ~/.local/bin and isOnPath is false.
  const folder = usual.find((place) => onPath.includes(place)) ?? path.join(paths.home, '.local/bin')
  const command = linkEntry(path.join(folder, name), start)

  return {
    apps,
    command: { ...command, place: { name, folder, isOnPath } },
    login,
    async renew() {
      for (const entry of [apps, command, login]) await entry.renew()
    },
  }
}

function appsEntry(programs: Programs, data: string, options: DesktopFileOptions) {
  const entry = desktopFileEntry(options)
  const id = path.basename(options.file)
  // Named after the desktop file: app.desktop gives app.xml.
  const typesFile = path.join(data, 'mime/packages', `${path.basename(id, '.desktop')}.xml`)

  /** What a desktop lacks it needs no help with; the answer is what the program said. */
  async function tell(program: string, ...args: string[]): Promise<string> {
    const file = await programs.find(program)
    if (!file) return ''
    // The exit code isn't looked at: a program that fails or is killed at the limit gives whatever
    // it had printed.
    const { stdout } = await programs.run(file, args, { limitMs: PROGRAM_LIMIT_MS })
    return stdout.toString().trim()
  }
  const folderProgram = () => tell('xdg-mime', 'query', 'default', FOLDER)
  async function tellOfChange(): Promise<void> {
    await tell('update-mime-database', path.join(data, 'mime'))
    await tell('update-desktop-database', path.dirname(options.file))
  }

  const set: SystemEntry['set'] = async (isOn) => {
    if (!isOn) {
      await entry.set(false)
      await fs.rm(typesFile, { force: true })
      return tellOfChange()
    }
    // Asked before anything is written, since the new desktop file can itself change the answer.
    const before = await folderProgram()
    atomicWriteFileSync(typesFile, fileTypes())
    await entry.set(true)
    await tellOfChange()
    await tell('xdg-mime', 'default', id, ...OWN_TYPES)
    // Where nobody has chosen the program for folders, the newest one that can open them would take the file manager's place.
    if (before && before !== id && (await folderProgram()) === id) await tell('xdg-mime', 'default', before, FOLDER)
  }
  // Only set is replaced: isOn and renew look at the desktop file alone, so renewing doesn't run
  // the tools.
  return { ...entry, set }
}

function fileTypes(): string {
  const types = Object.entries(FILE_TYPES).map(([type, { comment, endings }]) => {
    // Two endings give two patterns side by side: mshare becomes *.mshare and tovrashare becomes
    // *.tovrashare.
    const globs = endings.map((ending) => `<glob pattern="*.${ending}"/>`).join('')
    return `  <mime-type type="${type}"><comment>${comment}</comment>${globs}</mime-type>`
  })
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">',
    ...types,
    '</mime-info>',
    '',
  ].join('\n')
}
