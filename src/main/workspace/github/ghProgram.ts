import os from 'node:os'
import path from 'node:path'
import { readOutput } from '@marnu/host-files/runProgram'
import {
  createProgram,
  isGithubAsset,
  type Program,
  ProgramUnavailableError,
  readReleases,
} from '../../foundation/publishedProgram'
import { GH_TIMEOUT_MS, GH_TOKEN_KEPT_MS } from './limits'

const PROJECT = 'cli/cli'
const LATEST = `https://api.github.com/repos/${PROJECT}/releases/latest`

/** GitHub's own program: the one that the user has, else one that the app has fetched into this folder. */
export function createGhProgram(folder: string, fetch: typeof globalThis.fetch): Program {
  return createProgram({
    folder,
    command: 'gh',
    usualPlaces: usualGhPlaces(),
    environment: async () => process.env,
    fetch,
    isAllowed: (address) => isGithubAsset(address, PROJECT),
    async findRelease(signal) {
      const suffix = ghAssetSuffix()
      if (!suffix) throw new ProgramUnavailableError('unsupported')
      const [latest] = await readReleases(LATEST, fetch, signal)
      const asset = latest?.assets.find(({ name }) => name === `gh_${latest.tag.replace(/^v/, '')}_${suffix}`)
      if (!asset) throw new ProgramUnavailableError('release-unavailable')
      return asset
    },
  })
}

export function ghAssetSuffix(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string | undefined {
  const system = { linux: 'linux', darwin: 'macOS', win32: 'windows' }[platform as string]
  const cpu = { x64: 'amd64', arm64: 'arm64' }[arch]
  return system && cpu && `${system}_${cpu}.${platform === 'linux' ? 'tar.gz' : 'zip'}`
}

/** Where it lies when it isn't on the search path. */
function usualGhPlaces(): readonly string[] {
  const isWindows = process.platform === 'win32'
  const usual = {
    darwin: ['/opt/homebrew/bin/gh', '/usr/local/bin/gh'],
    win32: ['C:\\Program Files\\GitHub CLI\\gh.exe', 'C:\\Program Files (x86)\\GitHub CLI\\gh.exe'],
    linux: ['/usr/bin/gh', '/usr/local/bin/gh', '/home/linuxbrew/.linuxbrew/bin/gh'],
  }
  const places = usual[process.platform as keyof typeof usual] ?? usual.linux
  return [...places, path.join(os.homedir(), '.local', 'bin', isWindows ? 'gh.exe' : 'gh')]
}

/** The user's login with GitHub's program, for one host and no other. Null without a program or a login. */
export function createGhTokenSource(run: (args: readonly string[]) => Promise<string>) {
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

/** What it prints; nothing when there is none, or when it fails. */
export async function runGh(program: Pick<Program, 'find'>, args: readonly string[]): Promise<string> {
  const found = await program.find()
  if (!found) return ''
  const env = { ...process.env, GH_PROMPT_DISABLED: '1', GH_NO_UPDATE_NOTIFIER: '1' }
  // Not in the folder of a project: it could bring settings along.
  return readOutput(found.path, args, { cwd: os.homedir(), env, timeout: GH_TIMEOUT_MS })
}
