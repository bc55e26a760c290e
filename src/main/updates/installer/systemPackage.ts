import { type ChildProcess, spawn } from 'node:child_process'
import type { PackageDigest } from './packageDigest'

/**
 * Runs as the administrator. The package is looked at in a folder that nobody else can write to: else another program of
 * the user's could exchange it in between. Then it waits, since the app would lose its files while it runs.
 */
const INSTALL = `set -eu
folder=$(mktemp -d /var/tmp/marnu-update.XXXXXX)
trap 'rm -rf "$folder"' EXIT
cp -- "$1" "$folder/package.deb"
printf '%s  %s\\n' "$2" "$folder/package.deb" | sha256sum --check --status
echo verified
read -r answer
[ "$answer" = install ]
dpkg --install "$folder/package.deb" >&2`

export interface SystemInstallation {
  /** Installs the package. Answers why it could not be: the version before is still there then. */
  install(): Promise<string | null>
  abandon(): void
}

/** Asks for an administrator and resolves once one has agreed and the package was looked at. */
export async function prepareSystemPackage(file: string, { sha256 }: PackageDigest): Promise<SystemInstallation> {
  const args = ['/bin/sh', '-c', INSTALL, 'marnu-updater', file, sha256]
  const root = spawn('pkexec', args, { stdio: ['pipe', 'pipe', 'pipe'] })
  let said = ''
  root.stderr.setEncoding('utf8').on('data', (text: string) => {
    said = (said + text).slice(-2000)
  })
  // A program that has ended takes no answer any more; its exit tells why.
  root.stdin.on('error', () => {})
  const ended = endOf(root)
  const verified = new Promise<boolean>((resolve) => {
    root.stdout.setEncoding('utf8').on('data', (text: string) => text.includes('verified') && resolve(true))
    void ended.then(() => resolve(false))
  })
  if (!(await verified)) throw new Error(`nobody has agreed, or the package is another one: ${said.trim()}`)
  return {
    async install() {
      said = ''
      root.stdin.end('install\n')
      const code = await ended
      if (code === 0) return null
      const lines = said.trim().split('\n')
      return lines.find((line) => line.includes('error')) || lines.at(-1) || `dpkg ended with ${code}`
    },
    abandon: () => void root.stdin.end(),
  }
}

const endOf = (child: ChildProcess) =>
  new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(null))
    child.once('close', resolve)
  })
