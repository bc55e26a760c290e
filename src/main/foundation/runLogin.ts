import { spawn } from 'node:child_process'
import os from 'node:os'
import { stripVTControlCharacters } from 'node:util'
import type { LoginPage } from '@marnu/maker-shared/channels'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

const MAX_OUTPUT = 8000

export interface LoginCommand {
  readonly file: string
  readonly args: readonly string[]
  readonly env: NodeJS.ProcessEnv
}

export interface LoginRun {
  readonly signal: AbortSignal
  /** Finds in the output where the user signs in. */
  readonly readPage: (output: string) => LoginPage | null
  readonly onPage: ((page: LoginPage) => void) | undefined
}

/** Lets a program sign the user in or out, and tells where it wants to have him. Fails with the last words of the program. */
export async function runLogin({ file, args, env }: LoginCommand, run: LoginRun): Promise<void> {
  const { signal, readPage, onPage } = run
  const child = spawn(file, args, {
    // Not in the folder of a project, which could bring settings along.
    cwd: os.homedir(),
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    signal,
  })
  let output = ''
  let isPageKnown = false
  const read = (text: string) => {
    output = (output + text).slice(-MAX_OUTPUT)
    const page = isPageKnown ? null : readPage(stripVTControlCharacters(output))
    if (!page) return
    isPageKnown = true
    onPage?.(page)
  }
  child.stdout.setEncoding('utf8').on('data', read)
  child.stderr.setEncoding('utf8').on('data', read)
  const code = await new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', resolve)
  })
  if (code === 0) return
  const said = redactSensitiveText(stripVTControlCharacters(output).replace(/https:\/\/\S+/g, ''))
    .trim()
    .split('\n')
    .at(-1)
  throw new Error(said || `the program ended with code ${code}`)
}
