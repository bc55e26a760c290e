import fs from 'node:fs/promises'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import type { SystemEntry } from '../../types'
import { mayRenew, type StartCommand } from './startCommand'

/** Say where the file leads, without reading its command line. */
const SCRIPT_KEY = 'X-Marnu-Script'
const ENVIRONMENT_KEY = 'X-Marnu-Environment'

export interface RenewableEntry extends SystemEntry {
  renew(): Promise<void>
}

export interface DesktopFileOptions {
  readonly file: string
  readonly start: StartCommand
  readonly values: Readonly<Record<string, string>>
  /** What the command takes from the desktop, such as "%U". */
  readonly field?: string
}

/** An entry that is a desktop file: it stands, or it is gone. */
export function desktopFileEntry({ file, start, values, field }: DesktopFileOptions): RenewableEntry {
  const environment = start.env.map(([name, value]) => `${name}=${value}`).join('\n')
  const text = desktopFile({
    Type: 'Application',
    ...values,
    Exec: execValue(start, field),
    TryExec: start.node,
    Terminal: 'false',
    [SCRIPT_KEY]: start.script,
    [ENVIRONMENT_KEY]: environment,
  })
  const read = () => fs.readFile(file, 'utf8').catch(() => '') // none, or none that the desktop could read
  return {
    async isOn() {
      const present = await read()
      return isInUse(present) && fieldOf(present, SCRIPT_KEY) === escapeValue(start.script)
    },
    async set(isOn) {
      if (isOn) atomicWriteFileSync(file, text)
      else await fs.rm(file, { force: true })
    },
    async renew() {
      const present = await read()
      if (present === text || !isInUse(present)) return
      // A run with other data leaves the entry of the usual one alone.
      if (unescapeValue(fieldOf(present, ENVIRONMENT_KEY)) !== environment) return
      if (await mayRenew(unescapeValue(fieldOf(present, SCRIPT_KEY)), start)) atomicWriteFileSync(file, text)
    },
  }
}

/** Settings of desktops switch an entry off without removing it. */
const isInUse = (text: string) =>
  text !== '' && fieldOf(text, 'Hidden') !== 'true' && fieldOf(text, 'X-GNOME-Autostart-enabled') !== 'false'

const fieldOf = (text: string, key: string): string =>
  text
    .split('\n')
    .find((line) => line.startsWith(`${key}=`))
    ?.slice(key.length + 1) ?? ''

const desktopFile = (values: Readonly<Record<string, string>>): string =>
  ['[Desktop Entry]', ...Object.entries(values).map(([key, value]) => `${key}=${escapeValue(value)}`), ''].join('\n')

const escapeValue = (value: string) => value.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r')
const unescapeValue = (value: string) =>
  value.replace(/\\(.)/g, (_, letter: string) => ({ n: '\n', r: '\r', s: ' ', t: '\t' })[letter] ?? letter)

/** No folder's name can become a part of the command. */
function execValue({ node, script, env }: StartCommand, field?: string): string {
  const variables = env.length ? ['env', ...env.map(([name, value]) => `${name}=${value}`)] : []
  const words = [...variables, node, script].map((argument) => {
    const text = argument.replaceAll('%', '%%')
    // Some programs look for the first word as it stands, with its quotes.
    return /^[\w@%+=:,./-]+$/.test(text) ? text : `"${text.replace(/["`$\\]/g, '\\$&')}"`
  })
  return [...words, ...(field ? [field] : [])].join(' ')
}
