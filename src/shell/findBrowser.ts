/*
 * Looks for an installed browser of the Chromium family and words the message for when there is
 * none. The search goes from the setting over the names on PATH to fixed install places and stops
 * at the first hit. `findBrowser` answers null when nothing fits, and `browserProgram` turns that
 * null into an error with the text of `explainMissingBrowser`. Nothing is kept between calls, so
 * each one searches anew.
 */
import path from 'node:path'
import { findFirstProgram, findProgram, isProgram } from '@marnu/host-files/findProgram'

/**
 * The order is the preference: with both `brave` and `chromium` on PATH, `chromium` wins.
 */
const PROGRAMS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
  'brave',
  'vivaldi-stable',
]

interface Surroundings {
  readonly env?: Readonly<Record<string, string | undefined>>
  readonly platform?: NodeJS.Platform
}

/** What to tell when there is no browser. */
export function explainMissingBrowser({ env = process.env, platform = process.platform }: Surroundings = {}): string {
  const setting = env.TOVRA_SHELL_BROWSER
  // The setting isn't checked again here, so ask for this text only after a search has come back
  // with null.
  if (setting) return `TOVRA_SHELL_BROWSER names ${setting}, which is no program: correct it, or leave it out.`
  const example = platform === 'linux' ? ', for example with "sudo apt install chromium"' : ''
  return `Marnu shows its windows with an installed Chromium, Chrome, Edge or Brave: install one of them${example}, or name its program in TOVRA_SHELL_BROWSER.`
}

/** The same as `findBrowser`, for whoever can't do without. */
export async function browserProgram(env: NonNullable<Surroundings['env']>): Promise<string> {
  const program = await findBrowser({ env })
  if (!program) throw new Error(explainMissingBrowser({ env }))
  return program
}

/** The browser that shows the windows: the one of the setting, else the first on PATH, else one at a usual place. */
export async function findBrowser({ env = process.env, platform = process.platform }: Surroundings = {}) {
  const setting = env.TOVRA_SHELL_BROWSER
  // A setting that is no program ends the search with null, even if PATH holds a browser. An empty
  // one counts as unset.
  if (setting) return (await isProgram(setting)) ? setting : null
  for (const name of platform === 'win32' ? [] : PROGRAMS) {
    const found = await findProgram(name, env)
    if (found) return found
  }
  return (await findFirstProgram(usualPlaces(env, platform))) ?? null
}

function usualPlaces(env: NonNullable<Surroundings['env']>, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    const apps = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
    // The shared folder comes before the user's own. Without HOME both are `/Applications`, and
    // the same places are tried twice.
    return ['/Applications', path.join(env.HOME ?? '/', 'Applications')].flatMap((folder) =>
      apps.map((app) => path.join(folder, `${app}.app/Contents/MacOS/${app}`)),
    )
  }
  if (platform === 'win32') {
    const programs = [
      'Google\\Chrome\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
      'Chromium\\Application\\chrome.exe',
      'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
    ]
    // A variable that isn't set adds no places. The order matters here, too: Chrome in
    // LOCALAPPDATA comes before Chrome in PROGRAMFILES.
    const folders = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']]
    return folders.flatMap((folder) => (folder ? programs.map((program) => path.win32.join(folder, program)) : []))
  }
  return [
    '/snap/bin/chromium',
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
    '/opt/brave.com/brave/brave',
  ]
}
