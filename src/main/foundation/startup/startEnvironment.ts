import fs from 'node:fs'

// What has to stand in the environment before the first child process starts.

type Environment = Record<string, string | undefined>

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
