/*
 * Runs `claudeLoginProgram` against small shell scripts in place of the real program, so output,
 * exit code and lifetime are real processes' own. The tests cover a sign-in that succeeds, one
 * that is refused and one that is aborted. A counter shows whether the login was looked at again
 * afterwards.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { LoginPage } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { claudeLoginProgram } from './loginProgram'

/** A program that does what the script says. */
function programs(script: string) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-login-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true }))
  const file = path.join(folder, 'program')
  fs.writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  let refreshed = 0
  const deps = {
    binaries: { ensure: async () => file },
    environment: async () => ({ PATH: '/usr/bin:/bin' }),
    networkEnvironment: async () => ({}),
  }
  const claude = claudeLoginProgram(deps, async () => void refreshed++)
  // A function, since a plain number would be copied while still 0.
  return { claude, refreshed: () => refreshed }
}

const watch = (onPage: (address: string) => void = () => {}, signal = new AbortController().signal) => ({
  onPage: ({ address }: LoginPage) => onPage(address),
  signal,
})

test('the page to sign in is handed on, and the new login looked at', async () => {
  // The arguments are printed first, so a line that isn't the page's address must not be reported
  // as one.
  const { claude, refreshed } = programs('echo "$*"; echo "Visit: https://claude.ai/authorize?code=1"; sleep 0.1')
  const pages: string[] = []
  await claude.signIn(watch((address) => pages.push(address)))
  expect(pages).toEqual(['https://claude.ai/authorize?code=1'])
  expect(refreshed()).toBe(1)
})

test('a refusal is told in the words of the program', async () => {
  const { claude, refreshed } = programs('echo "Login failed: no such account" >&2; exit 1')
  await expect(claude.signIn(watch())).rejects.toThrow('Login failed: no such account')
  expect(refreshed()).toBe(0)
})

test('whoever gives up leaves no program behind', async () => {
  // `$$` puts the shell's process id into the address, and `exec` lets `sleep` take over that same
  // id.
  const { claude } = programs('echo "https://claude.ai/$$ "; exec sleep 60')
  const controller = new AbortController()
  let pid = 0
  const attempt = claude.signIn(
    watch((address) => {
      pid = Number(address.split('/').at(-1))
      controller.abort()
    }, controller.signal),
  )
  await expect(attempt).rejects.toThrow()
  // Polled, as the process may outlast the rejection by a moment.
  await expect.poll(() => isRunning(pid)).toBe(false)
})

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and throws when there is no such process.
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}
