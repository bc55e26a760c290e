import { execFile } from 'node:child_process'
import type { BigIntStats } from 'node:fs'
import fs from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

const CLIPBOARD_LIMIT_MS = 15_000

export interface FileSource {
  stat(): Promise<BigIntStats>
  /** Copies the whole file, from its beginning. */
  copyTo(destination: string): Promise<void>
  close(): Promise<void>
}

/** Opens a file for copying; a symbolic link is refused. With `exclusive` an existing destination is never replaced. */
export async function openFileSource(file: string, { exclusive = false } = {}): Promise<FileSource> {
  const noFollow = fs.constants.O_NOFOLLOW ?? 0
  if (!noFollow && (await fs.lstat(file)).isSymbolicLink()) throw new Error('symbolic links are not copied')
  const source = await fs.open(file, fs.constants.O_RDONLY | noFollow)
  return {
    stat: () => source.stat({ bigint: true }),
    async copyTo(destination) {
      const target = await fs.open(destination, exclusive ? 'wx' : 'w')
      await pipeline(source.createReadStream({ start: 0, autoClose: false }), target.createWriteStream())
    },
    close: () => source.close(),
  }
}

type Run = (program: string, args: readonly string[], env: NodeJS.ProcessEnv) => Promise<void>

/** Puts the file itself on the clipboard. The path never stands in a command text, where its quotes could end it. */
export async function copyFileToClipboard(file: string, platform = process.platform, run: Run = runProgram) {
  if (platform === 'win32') {
    const command = 'Set-Clipboard -LiteralPath $env:MARNU_CLIPBOARD_FILE'
    const env = { ...process.env, MARNU_CLIPBOARD_FILE: file }
    return run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command], env)
  }
  if (platform !== 'darwin') throw new Error('this desktop takes no files on its clipboard')
  const script = ['on run argv', 'set the clipboard to (POSIX file (item 1 of argv))', 'end run']
  return run('/usr/bin/osascript', [...script.flatMap((line) => ['-e', line]), file], process.env)
}

const runProgram: Run = (program, args, env) =>
  new Promise((resolve, reject) => {
    execFile(program, [...args], { env, windowsHide: true, timeout: CLIPBOARD_LIMIT_MS }, (error, _output, errors) => {
      if (!error) resolve()
      else reject(new Error(errors.trim() || `${program} exited ${error.code ?? error.signal}`))
    })
  })
