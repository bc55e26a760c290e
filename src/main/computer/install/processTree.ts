import fs from 'node:fs/promises'
import type { RunProcess } from '../driver/process'

const SAMPLE_TIMEOUT_MS = 5_000

/** Changes as long as something in the installer's group works or a download grows. Null: that can't be told here. */
export async function sampleInstallProcessTree(group: number, run: RunProcess): Promise<string | null> {
  if (process.platform === 'win32') return null
  try {
    const { stdout, exitCode } = await run('ps', ['-ax', '-o', 'pgid=,pid=,time=,command='], SAMPLE_TIMEOUT_MS)
    if (exitCode !== 0) return null
    const lines = stdout.split('\n').filter((line) => Number(line.trim().split(/\s+/, 1)[0]) === group)
    const sizes = await Promise.all(lines.map(sizeOfDownload))
    return `${lines.toSorted().join('|')}${sizes.join('')}`
  } catch {
    return null
  }
}

async function sizeOfDownload(line: string): Promise<string> {
  const [, file] = (/\bcurl\b/.test(line) && /\s-o\s+(\S+)/.exec(line)) || []
  const status = file && (await fs.stat(file).catch(() => undefined))
  return status ? `|bytes:${status.size}` : ''
}
