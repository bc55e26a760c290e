import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import os from 'node:os'

export interface PackageSource {
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
}

const NPM_LIMIT_MS = 20_000

/** Where npm would fetch a package from, and with which login: by the user's own settings of npm. */
export async function findPackageSource(
  packageName: string,
  env: Readonly<Record<string, string>>,
  signal: AbortSignal,
): Promise<PackageSource> {
  const scope = /^@[\w.-]+(?=\/)/.exec(packageName)?.[0]
  const names = ['registry', 'userconfig', ...(scope ? [`${scope}:registry`] : [])]
  const settings = readLines(await askNpm(['config', 'get', ...names], { env, signal }))
  const scoped = scope && settings.get(`${scope}:registry`)
  const url = [scoped, settings.get('registry')].find((value) => value && URL.canParse(value))
  if (!url) throw new Error('npm names no registry to fetch the program from')
  const file = await readFile(settings.get('userconfig') ?? '', 'utf8').catch(() => '')
  return { url: url.replace(/\/$/, ''), headers: loginFor(url, readLines(file), env) }
}

/** npm keeps logins by the address without its protocol; one holds for all that lies below it. */
function loginFor(
  url: string,
  settings: ReadonlyMap<string, string>,
  env: Readonly<Record<string, string>>,
): PackageSource['headers'] {
  for (
    let at = url.replace(/^https?:/, '').replace(/\/?$/, '/');
    at.length > 3;
    at = at.slice(0, at.lastIndexOf('/', at.length - 2) + 1)
  ) {
    const read = (name: string) =>
      settings.get(`${at}:${name}`)?.replace(/\$\{(\w+)\??\}/g, (_, variable: string) => env[variable] ?? '')
    const token = read('_authToken')
    if (token) return { authorization: `Bearer ${token}` }
    const basic = read('_auth')
    if (basic) return { authorization: `Basic ${basic}` }
  }
  return {}
}

function readLines(text: string): Map<string, string> {
  const pairs = text.split('\n').map((line) => {
    const at = line.indexOf('=')
    return [line.slice(0, at).trim(), line.slice(at + 1).trim()] as const
  })
  const named = pairs.filter(([name]) => /^[^;#]/.test(name))
  return new Map(named.map(([name, value]) => [name, value.replace(/^"(.*)"$/, '$1')]))
}

interface NpmOptions {
  readonly env: Readonly<Record<string, string>>
  readonly signal: AbortSignal
  /** Where it installs something, which may take as long as the signal allows. */
  readonly folder?: string
}

/** On Windows a shell reads the arguments. */
export function askNpm(args: readonly string[], { env, signal, folder }: NpmOptions): Promise<string> {
  const isWindows = process.platform === 'win32'
  const options = {
    // In the home folder no project's settings count.
    cwd: folder ?? os.homedir(),
    env,
    signal,
    timeout: folder ? 0 : NPM_LIMIT_MS,
    windowsHide: true,
    shell: isWindows,
    maxBuffer: 16 * 1024 * 1024,
  }
  return new Promise((resolve, reject) => {
    execFile(isWindows ? 'npm.cmd' : 'npm', args, options, (error, output, errors) => {
      const [, reason = ''] = /^npm (?:error|ERR!) (?!code |errno |syscall )(.+)$/m.exec(errors) ?? []
      if (error) reject(new Error(`npm ${args[0]} has failed: ${reason || error.message}`, { cause: error }))
      else resolve(output)
    })
  })
}
