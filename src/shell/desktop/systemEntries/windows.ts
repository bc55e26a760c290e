/*
 * Keeps values in the current user's part of the registry, reading and writing them through
 * reg.exe. `renew` takes Explorer's values group by group, reads each one and writes just those
 * that differ, while the value for the start at login changes only through `set`. All commands are
 * built from the one start command, so a moved app shows up as a difference. Nothing is remembered
 * between calls: the registry is asked each time.
 */
import { BRAND_NAME, DEEP_LINK_SCHEMES } from '@marnu/maker-shared/brandIdentity'
import type { ShellSystemEntries } from '../../types'
import type { Programs } from '../programs'
import type { DesktopDeps } from '../types'
import type { StartCommand } from './startCommand'

const CLASSES = 'HKCU\\Software\\Classes'
const AT_LOGIN = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
const VERB = 'OpenInMarnu'
const PLUGIN_PROGRAM_ID = 'Marnu.Ghost'
/**
 * Their menu entry goes under SystemFileAssociations, which adds a verb whichever program opens
 * the ending. Files ending in .marnu get a program id instead, and with it a default program.
 */
const SHARE_FILES = ['.mshare', '.tovrashare']
const REG_LIMIT_MS = 10_000

interface RegistryValue {
  readonly key: string
  /** Left out, it is the key's own value. */
  readonly name?: string
  readonly data: string
}

/** Explorer's entries stand from the first start on, as its users expect; only the start at login is a choice. */
export function createWindowsEntries(deps: DesktopDeps, programs: Programs, start: StartCommand): ShellSystemEntries {
  const { facts, log, applicationName } = deps
  const reg = (...args: string[]) => programs.run('reg.exe', args, { limitMs: REG_LIMIT_MS })
  const nameArgs = ({ name }: RegistryValue) => (name === undefined ? ['/ve'] : ['/v', name])

  /** Null when there is none. */
  async function read(value: RegistryValue): Promise<string | null> {
    const { code, stdout } = await reg('query', value.key, ...nameArgs(value))
    // Latin-1 turns each byte into one character, so decoding can't fail whatever character set
    // the console has. The pattern ends in `\S` to leave the line end out of the data.
    return code === 0 ? (/\sREG_SZ\s+(.*\S)/.exec(stdout.toString('latin1'))?.[1] ?? '') : null
  }
  async function write(value: RegistryValue): Promise<void> {
    // `/f` overwrites without a question; otherwise reg.exe would ask for confirmation when the
    // value exists.
    const { code, stderr } = await reg('add', value.key, ...nameArgs(value), '/t', 'REG_SZ', '/d', value.data, '/f')
    if (code !== 0) throw new Error(stderr || `reg.exe ended with ${code}`)
  }
  /** True when something had to be written. */
  async function ensure(values: readonly RegistryValue[]): Promise<boolean> {
    let isChanged = false
    for (const value of values) {
      // Reading first keeps a start without changes free of writes, and lets `renew` log only when
      // something was really registered.
      if (isSame(await read(value), value.data)) continue
      await write(value)
      isChanged = true
    }
    return isChanged
  }

  const atLogin = { key: AT_LOGIN, name: applicationName, data: commandLine(start) }
  return {
    apps: null,
    command: null,
    login: {
      isOn: async () => isSame(await read(atLogin), atLogin.data),
      async set(isOn) {
        // Turning it off removes the value by its name, whatever command it holds. It is read
        // first so that nothing is deleted when there is none.
        if (isOn) await write(atLogin)
        else if ((await read(atLogin)) !== null) await reg('delete', AT_LOGIN, '/v', applicationName, '/f')
      },
    },
    async renew() {
      if (!facts.packaged) return
      // Each group has its own `try`: a failed write skips the rest of its group, but the other
      // groups still get their turn.
      for (const [what, values] of Object.entries(explorerEntries(start))) {
        try {
          if (await ensure(values)) log('info', `registered with Windows: ${what}`)
        } catch (error) {
          log('warn', `could not register with Windows: ${what}: ${error instanceof Error ? error.message : error}`)
        }
      }
    },
  }
}

/** reg.exe answers in the console's character set: of other letters than English ones only the surroundings compare. */
function isSame(found: string | null, data: string): boolean {
  // For the data `"/用户/a"` the start is `"/` and the end is `/a"`. If `"/ÓÓ/a"` is found, `ÓÓ`
  // lies between and the two count as the same; with `"/two/a"` it is `two`, without a foreign
  // letter or question mark, so they differ.
  const [start = ''] = /^[ -~]*/.exec(data) ?? []
  // Data of printable ASCII alone survives any console character set, so it has to match exactly.
  if (found === null || start === data) return found === data
  const [end = ''] = /[ -~]*$/.exec(data) ?? []
  const between = found.slice(start.length, found.length - end.length)
  return found.startsWith(start) && found.endsWith(end) && /[^ -~]|\?/.test(between)
}

/**
 * Only the two paths are quoted here. Callers pass placeholders with their quotes, as in `"%1"`,
 * or a path with spaces would arrive as several arguments.
 */
const commandLine = ({ node, script }: StartCommand, ...rest: string[]) =>
  [`"${node}"`, `"${script}"`, ...rest].join(' ')

function explorerEntries(start: StartCommand): Readonly<Record<string, readonly RegistryValue[]>> {
  const icon = `${start.node},0`
  const verb = (parent: string, ...args: string[]): RegistryValue[] => {
    // Explorer takes the label from the key's own value and the command from the subkey `command`.
    // It fills `%V` with the folder, also for a click on a folder's background, where no item is
    // selected.
    const key = `${CLASSES}\\${parent}\\shell\\${VERB}`
    return [
      { key, data: `Open in ${BRAND_NAME}` },
      { key, name: 'Icon', data: icon },
      { key: `${key}\\command`, data: commandLine(start, ...args) },
    ]
  }
  // The ending .marnu names this id as its own value, and Explorer then looks under the id for the
  // icon and the command that opens the file.
  const plugin = `${CLASSES}\\${PLUGIN_PROGRAM_ID}`
  return {
    links: DEEP_LINK_SCHEMES.flatMap((scheme) => [
      { key: `${CLASSES}\\${scheme}`, data: `URL:${BRAND_NAME}` },
      { key: `${CLASSES}\\${scheme}`, name: 'URL Protocol', data: '' },
      { key: `${CLASSES}\\${scheme}\\Application`, name: 'ApplicationName', data: BRAND_NAME },
      { key: `${CLASSES}\\${scheme}\\shell\\open\\command`, data: commandLine(start, '"%1"') },
    ]),
    folders: [
      ...verb('Directory', '--open-folder', '"%V"'),
      ...verb('Directory\\Background', '--open-folder', '"%V"'),
      ...SHARE_FILES.flatMap((ending) => verb(`SystemFileAssociations\\${ending}`, '--open-share-file', '"%1"')),
    ],
    files: [
      { key: `${CLASSES}\\.marnu`, data: PLUGIN_PROGRAM_ID },
      { key: `${CLASSES}\\.marnu`, name: 'Content Type', data: 'application/x-marnu' },
      { key: plugin, data: 'Marnu Ghost' },
      { key: `${plugin}\\DefaultIcon`, data: `"${start.node}",0` },
      { key: `${plugin}\\shell\\open\\command`, data: commandLine(start, '"%1"') },
      ...SHARE_FILES.map((ending) => ({
        key: `${CLASSES}\\${ending}`,
        name: 'Content Type',
        data: 'application/x-marnu-share',
      })),
    ],
  }
}
