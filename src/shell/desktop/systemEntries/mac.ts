/*
 * Installs the command as a link in a system folder and the start at login as a launch agent file;
 * there is no entry for apps. The link is changed by a shell command that osascript runs with
 * administrator rights, while the agent is written directly in the user's home. Whether either is
 * on is read from the disk at each question: the link by its target, the agent by its whole text.
 * Renewing concerns only the agent.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { BRAND_IDENTITY, CURRENT_MARNU_REGION } from '@marnu/maker-shared/brandIdentity'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import type { ShellSystemEntries } from '../../types'
import type { Programs } from '../programs'
import type { DesktopDeps } from '../types'
import { mayRenew, type StartCommand } from './startCommand'

const COMMAND_FOLDER = '/usr/local/bin'
const INSTALL_TIMEOUT_MS = 60_000

/** The Finder knows apps only by their bundles, and this one has none. */
export function createMacEntries(deps: DesktopDeps, programs: Programs, start: StartCommand): ShellSystemEntries {
  const { paths, applicationName } = deps
  const name = applicationName.toLowerCase()
  const link = path.join(COMMAND_FOLDER, name)
  const label = BRAND_IDENTITY.appIdByRegion[CURRENT_MARNU_REGION]
  const agentFile = path.join(paths.home, 'Library/LaunchAgents', `${label}.plist`)
  const agent = launchAgent(label, start)
  const readAgent = () => fs.readFile(agentFile, 'utf8').catch(() => '') // there is none
  const isCommandOn = async () => (await fs.readlink(link).catch(() => '')) === start.script

  return {
    apps: null,
    command: {
      place: { name, folder: COMMAND_FOLDER, isOnPath: true },
      isOn: isCommandOn,
      async set(isOn) {
        // Returns before the password prompt when nothing would change. Switching off therefore
        // only removes a link that leads to this script.
        if (isOn === (await isCommandOn())) return
        const command = isOn ? installCommand(start.script, link) : `/bin/rm -f ${quote(link)}`
        const { code, stderr } = await programs.run('/usr/bin/osascript', ['-e', AS_ADMINISTRATOR, command], {
          limitMs: INSTALL_TIMEOUT_MS,
        })
        // A cancelled prompt ends quietly with the link as it was; other failures throw, and so
        // does a run killed at the limit, whose code is null.
        if (code !== 0 && !isCancelledByUser(stderr)) throw new Error(stderr || 'the command could not be changed')
      },
    },
    login: {
      isOn: async () => (await readAgent()) === agent,
      async set(isOn) {
        if (isOn) atomicWriteFileSync(agentFile, agent)
        else await fs.rm(agentFile, { force: true })
      },
    },
    async renew() {
      // No file reads as empty text, which lacks the environment, so renew never creates an agent
      // that was off.
      const present = await readAgent()
      // A run with other data leaves the entry of the usual one alone.
      if (present === agent || !present.includes(environmentOf(start))) return
      // Values are escaped when written, so "[^<]*" stays within one element. No match leaves the
      // script empty.
      const [, script = ''] = /<string>([^<]*\/scripts\/open\.mjs)<\/string>/.exec(present) ?? []
      if (await mayRenew(unescapeXml(script), start)) atomicWriteFileSync(agentFile, agent)
    },
  }
}

/** The command is an argument, never a part of the script's text. */
const AS_ADMINISTRATOR = `on run argv
  do shell script (item 1 of argv) with administrator privileges
end run`

/** A real folder at the link's place stays; anything else is replaced. */
export function installCommand(script: string, link: string): string {
  // With a real directory there, ln would put the link inside it, hence the test; -n replaces a
  // link that leads to a directory instead of following it.
  const place = quote(link)
  return [
    `/bin/mkdir -p ${quote(path.dirname(link))}`,
    `if [ -d ${place} ] && [ ! -L ${place} ]; then echo ${quote(`${link} is a directory`)} >&2; exit 1; fi`,
    `/bin/ln -sfn ${quote(script)} ${place}`,
  ].join(' && ')
}

const quote = (text: string) => quoteForShell(text, false)

export const isCancelledByUser = (message: string): boolean => /-128|user can(?:cel|cell|ell)ed/i.test(message)

const text = (value: string) => `<string>${escapeXml(value)}</string>`

/**
 * renew looks for this exact text in the present file, so a change of its form makes earlier
 * agents look like those of another environment.
 */
const environmentOf = ({ env }: StartCommand): string =>
  `<key>EnvironmentVariables</key><dict>${env.map(([name, value]) => `<key>${name}</key>${text(value)}`).join('')}</dict>`

function launchAgent(label: string, start: StartCommand): string {
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>Label</key>${text(label)}
  <key>ProgramArguments</key><array>${text(start.node)}${text(start.script)}</array>
  ${environmentOf(start)}
  <key>RunAtLoad</key><true/>
</dict></plist>
`
}

/**
 * The ampersand goes first, or the one in "&lt;" would be escaped again.
 */
const escapeXml = (value: string) => value.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
/**
 * The ampersand goes last: "&amp;lt;" must become "&lt;" and not "<".
 */
const unescapeXml = (value: string) => value.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&')
