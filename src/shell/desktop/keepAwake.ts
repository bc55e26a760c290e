import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Wakefulness } from '../types'
import type { DesktopDeps } from './types'

const LIMIT_MS = 10_000

/** Windows forgets the wish with the thread that had it, so that one waits for the end of its input. */
const WINDOWS = `$m = '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint f);'
(Add-Type -MemberDefinition $m -Name Power -Namespace Win -PassThru)::SetThreadExecutionState(2147483649) | Out-Null
while (($line = [Console]::In.ReadLine()) -ne $null) { [Console]::Out.WriteLine($line) }`

const PROGRAMS: Partial<Record<string, (reason: string) => readonly [file: string, ...args: string[]]>> = {
  linux: (reason) => [
    ...(['systemd-inhibit', '--what=idle:sleep', '--mode=block', '--who=Marnu', `--why=${reason}`] as const),
    'cat',
  ],
  darwin: () => ['caffeinate', '-i', 'cat'],
  win32: () => ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', WINDOWS],
}

/**
 * A program of the system holds the computer awake for as long as its input is open: it ends with this process, however
 * that ends. It repeats what it reads once it has begun.
 */
export async function keepAwake(
  { facts, env, log }: Pick<DesktopDeps, 'facts' | 'env' | 'log'>,
  reason: string,
): Promise<Wakefulness | null> {
  const command = PROGRAMS[facts.platform]?.(reason)
  if (!command) return null
  const [file, ...args] = command
  const child = spawn(file, args, { env, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
  let isHeld = true
  const ended = new Promise<false>((resolve) => {
    const end = () => {
      isHeld = false
      resolve(false)
    }
    child.once('error', end).once('exit', end)
  })
  child.stdin.on('error', () => {}) // it has ended already
  child.stdin.write('\n')
  const late = new Promise<false>((resolve) => setTimeout(resolve, LIMIT_MS, false).unref())
  const hasBegun = await Promise.race([once(child.stdout, 'data').then(() => true), ended, late])
  if (hasBegun) return { isHeld: () => isHeld, release: () => child.stdin.end() }
  child.kill()
  log('warn', `the computer can not be kept awake by ${file}`)
  return null
}
