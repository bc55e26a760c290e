import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { readOutput } from '@marnu/host-files/runProgram'
import { parseJsonRecord, recordOf } from '@marnu/maker-shared/records'

/** Offers of the browser that make no sense in an app. */
const PREFERENCES = {
  credentials_enable_service: false,
  translate: { enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  profile: { password_manager_enabled: false },
  browser: { has_seen_welcome_page: true },
  // Pages of others would tell the servers of their makers something by names that the browser looks up ahead.
  net: { network_prediction_options: 2 },
}

/** What the browser notes of its windows, whose titles are those of sessions. Nothing here ever looks at it. */
const OWN_RECORDS = ['History', 'History-journal', 'Top Sites', 'Top Sites-journal', 'Shortcuts', 'Sessions']

export function prepareProfile(profileDir: string) {
  for (const name of OWN_RECORDS) fs.rmSync(path.join(profileDir, 'Default', name), { recursive: true, force: true })
  const file = path.join(profileDir, 'Default/Preferences')
  const kept = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
  if (kept.includes('"network_prediction_options":2')) return // the browser keeps all of them
  const { net, ...others } = parseJsonRecord(kept) ?? {}
  fs.mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  fs.writeFileSync(file, JSON.stringify({ ...PREFERENCES, ...others, net: { ...recordOf(net), ...PREFERENCES.net } }))
}

/**
 * Frees a profile that a browser of a killed host still holds. Only one host runs with this user data, so whatever
 * holds the profile now is an orphan, and a mark that names no such process is stale.
 */
export async function clearProfile(profileDir: string): Promise<void> {
  const lock = path.join(profileDir, 'SingletonLock')
  if (!fs.lstatSync(lock, { throwIfNoEntry: false })) return // the profile is free, and nothing holds the start up
  const holder = await fs.promises.readlink(lock).catch(() => null) // it has gone, or is no mark
  if (holder === null) return
  const pid = Number(holder.slice(holder.lastIndexOf('-') + 1))
  const here = holder.startsWith(`${os.hostname()}-`)
  if (here && (await isBrowserOf(pid, profileDir))) {
    // It notices the broken pipe by itself, writes its profile and ends.
    for (let waited = 0; waited < 2000 && (await isBrowserOf(pid, profileDir)); waited += 50) await sleep(50)
    if (await isBrowserOf(pid, profileDir)) process.kill(pid, 'SIGKILL')
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    await fs.promises.rm(path.join(profileDir, name), { force: true })
  }
}

async function isBrowserOf(pid: number, profileDir: string): Promise<boolean> {
  if (!Number.isInteger(pid) || pid <= 1) return false
  const command = await commandOf(pid)
  return (
    command.split(/[\0\n]/).includes(`--user-data-dir=${profileDir}`) ||
    command.includes(` --user-data-dir=${profileDir} `)
  )
}

async function commandOf(pid: number): Promise<string> {
  if (process.platform === 'linux') return fs.promises.readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
  return readOutput('ps', ['-ww', '-o', 'command=', '-p', String(pid)], {})
}
