import fs from 'node:fs'

// What has to stand in the environment before the first child process starts.

type Environment = Record<string, string | undefined>

/**
 * "npm start" gives its program the settings and tools of this project. Whoever works for the user elsewhere must not have
 * them. What the user has set in the shell under such a name can't be told from them; npm takes it in capitals, too.
 */
export function removeNpmEnvironment(env: Environment, platform: NodeJS.Platform): void {
  if (!env.npm_execpath) return
  for (const name of Object.keys(env)) {
    if (/^(?:npm_.*|INIT_CWD|NODE|COLOR)$/.test(name)) delete env[name]
    if (!/^path$/i.test(name)) continue
    const delimiter = platform === 'win32' ? ';' : ':'
    const entries = splitPath(env[name], delimiter)
    const lastOfNpm = entries.findLastIndex((entry) => /[\\/]node-gyp-bin$/.test(entry))
    const isOfNpm = (entry: string) => /[\\/](?:node_modules[\\/]\.bin|node-gyp-bin)$/.test(entry)
    env[name] = entries.filter((entry, index) => index > lastOfNpm || !isOfNpm(entry)).join(delimiter)
  }
}

/** Programs started from the desktop don't inherit the PATH of a login shell, where package managers add themselves. */
export function ensureMacPackageManagerPath(
  env: Environment,
  platform: NodeJS.Platform,
  isDirectory: (directory: string) => boolean = isExistingDirectory,
): void {
  if (platform !== 'darwin') return
  const entries = splitPath(env.PATH, ':')
  for (const directory of ['/opt/homebrew/bin', '/usr/local/bin']) {
    if (!entries.includes(directory) && isDirectory(directory)) entries.push(directory)
  }
  if (entries.length) env.PATH = entries.join(':')
}

/** The machine's id is read with tools of the system directories. */
export function ensureSystemBinPathForMachineId(env: Environment, platform: NodeJS.Platform): void {
  if (platform !== 'darwin' && platform !== 'linux') return
  const entries = splitPath(env.PATH, ':')
  const missing = ['/usr/sbin', '/sbin'].filter((directory) => !entries.includes(directory))
  if (missing.length) env.PATH = [...entries, ...missing].join(':')
}

function splitPath(value: string | undefined, delimiter: string): string[] {
  return (value ?? '').split(delimiter).filter(Boolean)
}

function isExistingDirectory(directory: string): boolean {
  return fs.statSync(directory, { throwIfNoEntry: false })?.isDirectory() ?? false
}
