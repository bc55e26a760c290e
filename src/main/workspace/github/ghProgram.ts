import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { readOutput } from '@marnu/host-files/runProgram'
import { GH_TIMEOUT_MS, GH_TOKEN_KEPT_MS } from './limits'

/** Where GitHub's own program lies on this system; its bare name leaves that to the search path. */
export function systemGhBinary(
  platform: NodeJS.Platform = process.platform,
  isThere: (file: string) => boolean = existsSync,
  home: string = os.homedir(),
): string {
  const isWindows = platform === 'win32'
  const name = isWindows ? 'gh.exe' : 'gh'
  const usual = {
    darwin: ['/opt/homebrew/bin/gh', '/usr/local/bin/gh'],
    win32: ['C:\\Program Files\\GitHub CLI\\gh.exe', 'C:\\Program Files (x86)\\GitHub CLI\\gh.exe'],
    linux: ['/usr/bin/gh', '/usr/local/bin/gh', '/home/linuxbrew/.linuxbrew/bin/gh'],
  }
  const places = usual[platform as keyof typeof usual] ?? usual.linux
  return [...places, (isWindows ? path.win32 : path.posix).join(home, '.local', 'bin', name)].find(isThere) ?? name
}

/** The user's login with GitHub's program, for one host and no other. Null without a program or a login. */
export function createGhTokenSource(run: typeof runGh = runGh) {
  let kept: { readonly host: string; readonly token: Promise<string | null>; readonly until: number } | undefined
  return {
    readToken(host: string): Promise<string | null> {
      if (kept?.host !== host || kept.until < Date.now()) {
        const token = run(['auth', 'token', '--hostname', host]).then((output) => output.trim() || null)
        kept = { host, token, until: Date.now() + GH_TOKEN_KEPT_MS }
      }
      return kept.token
    },
    forget(): void {
      kept = undefined
    },
  }
}

function runGh(args: readonly string[]): Promise<string> {
  const env = { ...process.env, GH_PROMPT_DISABLED: '1', GH_NO_UPDATE_NOTIFIER: '1' }
  // Not in the folder of a project: a program of that name could lie there.
  return readOutput(systemGhBinary(), args, { cwd: os.homedir(), env, timeout: GH_TIMEOUT_MS })
}
