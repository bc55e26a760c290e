/*
 * Finds the two helper programs of an installation and wraps them in one object. Keys go to the
 * listener, which keeps running and reports changes; the front window and pasting go through
 * command, which runs the inserter once per call and reads one JSON record from its output.
 */
import fs from 'node:fs'
import path from 'node:path'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { GlobalKeys, PasteResult, ShellFacts } from '../../types'
import type { Programs } from '../programs'
import { listenToKeys } from './keyListener'
import { isServedNatively } from './nativeKeys'

/** Programs of the system's own kind, which an installation can bring along. */
const HELPERS: { readonly [platform in ShellFacts['platform']]?: { readonly keys: string; readonly text: string } } = {
  darwin: { keys: 'marnu-modifier-shortcut-listener', text: 'marnu-text-insertion-helper' },
  win32: { keys: 'marnu-windows-function-key-listener.exe', text: 'marnu-text-insertion-helper.exe' },
}
const COMMAND_LIMIT_MS = 10_000

interface HelperPlace {
  readonly platform: ShellFacts['platform']
  readonly resources: string
  readonly programs: Programs
  readonly log: (text: string) => void
}

/** Null where there are none: then nothing here reaches other programs. */
export function findNativeHelpers({ platform, resources, programs, log }: HelperPlace) {
  const names = HELPERS[platform]
  const [listener = '', inserter = ''] = names
    ? [names.keys, names.text].map((name) => path.join(resources, 'native', name))
    : []
  // Both programs have to be there; a platform without an entry in HELPERS ends here too.
  if (!names || !fs.existsSync(listener) || !fs.existsSync(inserter)) return null

  // The text travels through standard input and not among the arguments. A code other than 0 or an
  // output that is no record throws, so the callers below see valid records alone.
  async function command(name: string, args: readonly string[] = [], input = ''): Promise<Record<string, unknown>> {
    const { code, stdout } = await programs.run(inserter, ['--command', name, ...args], {
      input,
      limitMs: COMMAND_LIMIT_MS,
    })
    const answer = parseJsonRecord(stdout.toString())
    if (code !== 0 || !answer) throw new Error(`the helper for texts has failed at "${name}" (code ${code})`)
    return answer
  }

  return {
    async onKey(keys: GlobalKeys, onChange: (isDown: boolean) => void) {
      // A combination that the listener can't report is turned down before any process starts.
      return isServedNatively(keys) ? listenToKeys({ program: listener, keys, onChange, log }) : 'unsupported'
    },
    async frontWindow(): Promise<number | null> {
      const { window } = await command('front')
      return Number.isSafeInteger(window) ? Number(window) : null
    },
    async paste(text: string, window: number): Promise<PasteResult> {
      const { result } = await command('insert', ['--window', String(window)], text)
      // An answer other than these two words, or none, counts as "ignored"; a failed helper throws
      // instead.
      return result === 'taken' || result === 'gone' ? result : 'ignored'
    },
  }
}
